import { readFile, stat } from "node:fs/promises"
import { join } from "node:path"
import type { TemplateAssetPreview } from "@vantelo/contracts/templateAsset"
import { inlinePreviewAssets } from "./inlinePreviewAssets.ts"
import { templatePageNames } from "./TemplateDesign.ts"

/** Written in Base64 it keeps within the three million signs that a preview may have. */
const LARGEST_PREVIEW = 2_249_979

/** The first page of a template, with its pictures. */
export const readPreview = async (workspace: string): Promise<TemplateAssetPreview | undefined> => {
  const [name] = await templatePageNames(workspace)
  if (name === undefined) return undefined
  const path = join(workspace, "templates", name)
  if ((await stat(path)).size > LARGEST_PREVIEW) return undefined
  const svg = Buffer.from(await inlinePreviewAssets(workspace, await readFile(path, "utf8")))
  if (svg.length > LARGEST_PREVIEW) return undefined
  return { kind: "svg", dataUrl: `data:image/svg+xml;base64,${svg.toString("base64")}` }
}
