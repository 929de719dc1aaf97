import { readFile, stat } from "node:fs/promises"
import { join } from "node:path"
import type { TemplateAssetPreview } from "@vantelo/contracts/templateAsset"
import { withAlikeFonts } from "../../runtime/svg/withAlikeFonts.ts"
import { inlinePreviewAssets, type Picture } from "./inlinePreviewAssets.ts"
import { templatePageNames } from "./TemplateDesign.ts"

/** Written in Base64 it keeps within the three million signs that a preview may have. */
const LARGEST_PREVIEW = 2_249_979

/** Pages ask for all previews every second. In one of them a larger picture looks no better. */
const LARGEST_PICTURE = 64 * 2 ** 10
const WIDEST_PICTURE = 960

const shrunk = async (picture: Picture): Promise<Picture> => {
  if (picture.bytes.length <= LARGEST_PICTURE || picture.mediaType === "image/svg+xml") return picture
  // Loaded when the first large picture comes.
  const { default: sharp } = await import("sharp")
  const size = { width: WIDEST_PICTURE, withoutEnlargement: true }
  const bytes = await sharp(picture.bytes).rotate().resize(size).webp({ quality: 75 }).toBuffer()
  return { mediaType: "image/webp", bytes }
}

/** The first page of a template, with its pictures. */
export const readPreview = async (workspace: string): Promise<TemplateAssetPreview | undefined> => {
  const [name] = await templatePageNames(workspace)
  if (name === undefined) return undefined
  const path = join(workspace, "templates", name)
  return (await stat(path)).size > LARGEST_PREVIEW ? undefined : previewOf(workspace, await readFile(path, "utf8"))
}

/** A page of the template in this folder, with its pictures. */
export const previewOf = async (workspace: string, page: string): Promise<TemplateAssetPreview | undefined> => {
  const svg = Buffer.from(await inlinePreviewAssets(workspace, withAlikeFonts(page), shrunk))
  if (svg.length > LARGEST_PREVIEW) return undefined
  return { kind: "svg", dataUrl: `data:image/svg+xml;base64,${svg.toString("base64")}` }
}
