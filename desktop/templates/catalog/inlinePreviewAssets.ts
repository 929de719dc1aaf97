import { lstat, readFile, realpath } from "node:fs/promises"
import { basename, dirname, extname, join } from "node:path"
import { samePath } from "../../files/paths.ts"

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
  const root = await realpath(workspace)
  const path = join(root, reference.replace(/^\.\.\//, ""))
  if (!(await lstat(path)).isFile()) throw new Error("Template workspace contains an invalid file")
  if (!samePath(dirname(await realpath(path)), dirname(path)) || basename(await realpath(path)) !== basename(path)) {
    throw new Error("Template workspace file escapes its owner")
  }
  return `data:${mediaTypeOf(path)};base64,${(await readFile(path)).toString("base64")}`
}

const mediaTypeOf = (path: string) => {
  const type = extname(path).slice(1).toLowerCase()
  if (type === "svg") return "image/svg+xml"
  return type === "jpg" ? "image/jpeg" : `image/${type}`
}
