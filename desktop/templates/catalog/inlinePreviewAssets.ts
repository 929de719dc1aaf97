import { readFile, realpath } from "node:fs/promises"
import { extname } from "node:path"
import { requireOwnedFile, requireOwnedFolder } from "../ownedFolder.ts"

const reference =
  /\b(href|src)(\s*=\s*)(["'])(\.\.\/(?:images|icons\/imported)\/asset-\d{3}\.(?:png|jpe?g|webp|svg))\3/gi

/** A template's page with its pictures in it. Nobody could fetch linked ones where it is shown by itself. */
export const inlinePreviewAssets = async (workspace: string, svg: string): Promise<string> => {
  const names = new Set([...svg.matchAll(reference)].map(([, , , , name = ""]) => name))
  const contents = new Map<string, string>()
  for (const name of names) contents.set(name, await dataUrlOf(workspace, name))
  return svg.replaceAll(
    reference,
    (_all, attribute: string, equals: string, quote: string, name: string) =>
      `${attribute}${equals}${quote}${contents.get(name)}${quote}`,
  )
}

const dataUrlOf = async (workspace: string, reference: string): Promise<string> => {
  const [file = "", ...folders] = reference.split("/").slice(1).toReversed()
  let folder = await realpath(workspace)
  for (const name of folders.toReversed()) folder = await requireOwnedFolder(folder, name)
  const path = await requireOwnedFile(folder, file)
  return `data:${mediaTypeOf(path)};base64,${(await readFile(path)).toString("base64")}`
}

const mediaTypeOf = (path: string) => {
  const type = extname(path).slice(1).toLowerCase()
  if (type === "svg") return "image/svg+xml"
  return type === "jpg" ? "image/jpeg" : `image/${type}`
}
