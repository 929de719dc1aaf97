import { readFile, realpath } from "node:fs/promises"
import { extname } from "node:path"
import { requireOwnedFile, requireOwnedFolder } from "../ownedFolder.ts"

const reference =
  /\b(href|src)(\s*=\s*)(["'])(\.\.\/(?:images|icons\/imported)\/asset-\d{3}\.(?:png|jpe?g|webp|svg))\3/gi

export interface Picture {
  readonly mediaType: string
  readonly bytes: Buffer
}

/** A template's page with its pictures in it. Nobody could fetch linked ones where it is shown by itself. */
export const inlinePreviewAssets = async (
  workspace: string,
  svg: string,
  fitted: (picture: Picture) => Promise<Picture> = async (picture) => picture,
): Promise<string> => {
  const names = new Set([...svg.matchAll(reference)].map(([, , , , name = ""]) => name))
  const contents = new Map<string, string>()
  for (const name of names) {
    const { mediaType, bytes } = await fitted(await readPicture(workspace, name))
    contents.set(name, `data:${mediaType};base64,${bytes.toString("base64")}`)
  }
  return svg.replaceAll(
    reference,
    (_all, attribute: string, equals: string, quote: string, name: string) =>
      `${attribute}${equals}${quote}${contents.get(name)}${quote}`,
  )
}

const readPicture = async (workspace: string, reference: string): Promise<Picture> => {
  const [file = "", ...folders] = reference.split("/").slice(1).toReversed()
  let folder = await realpath(workspace)
  for (const name of folders.toReversed()) folder = await requireOwnedFolder(folder, name)
  const path = await requireOwnedFile(folder, file)
  return { mediaType: mediaTypeOf(path), bytes: await readFile(path) }
}

const mediaTypeOf = (path: string) => {
  const type = extname(path).slice(1).toLowerCase()
  if (type === "svg") return "image/svg+xml"
  return type === "jpg" ? "image/jpeg" : `image/${type}`
}
