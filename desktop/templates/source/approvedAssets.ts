import { copyFile, lstat, mkdir, readdir, readFile, realpath, rm, writeFile } from "node:fs/promises"
import { basename, dirname, extname, join } from "node:path"
import * as z from "zod"
import { isInside } from "../../files/paths.ts"
import { replaceFile } from "../../files/replaceFile.ts"
import { requireOwnedFolder } from "../ownedFolder.ts"
import type { TemplateImport } from "./TemplateImport.ts"
import { withoutDocumentType } from "./withoutDocumentType.ts"

/** The pictures that a template may take over from its deck: the logo, and what is repeated throughout. */

const FILE = join("analysis", "authoring-assets.json")
const MOST_ASSETS = 20
const LARGEST_ASSET = 20 * 2 ** 20
const extensions = [".png", ".jpg", ".jpeg", ".webp", ".svg"] as const

export const ASSET_ID = /^asset-\d{3}$/

const source = /^(?:source\/logo\.(?:png|jpe?g|webp|svg)|analysis\/template-import\/images\/(?!\.{1,2}$)[\w.-]+)$/i

export type ApprovedAsset = z.infer<typeof approvedAssetSchema>
const approvedAssetSchema = z.strictObject({
  id: z.string().regex(ASSET_ID),
  mediaType: z.enum(["image", "icon"]),
  extension: z.enum(extensions),
  /** Where the draft has it. */
  source: z.string().regex(source),
})

const documentSchema = z.strictObject({
  schemaVersion: z.literal(1),
  assets: z.array(approvedAssetSchema).max(MOST_ASSETS),
})

/** Where a template has it, as its pages refer to it. */
const installedPath = ({ id, mediaType, extension }: Omit<ApprovedAsset, "source">): string =>
  `${mediaType === "icon" ? "icons/imported" : "images"}/${id}${extension}`

const isApproved = (name: string) => (extensions as readonly string[]).includes(extname(name).toLowerCase())

/** The logo that the user has chosen beside the deck, as the draft has it. */
export const chosenLogos = async (draft: string): Promise<readonly string[]> =>
  (await readdir(await requireOwnedFolder(draft, "source"), { withFileTypes: true }))
    .filter((entry) => entry.isFile() && /^logo\.[^.]+$/i.test(entry.name) && isApproved(entry.name))
    .map(({ name }) => name)

export const writeApprovedAssets = async (
  draft: string,
  { retained }: TemplateImport,
): Promise<readonly ApprovedAsset[]> => {
  const logos = (await chosenLogos(draft)).map((name) => `source/${name}`)
  const images = retained
    .filter(isApproved)
    .slice(0, MOST_ASSETS)
    .map((name) => `analysis/template-import/images/${basename(name)}`)
  const sources = new Map([...logos, ...images].map((path) => [path.toLowerCase(), path]))
  const approved = [...sources.values()].slice(0, MOST_ASSETS).map((path, index) => {
    const extension = extname(path).toLowerCase()
    const mediaType = extension === ".svg" ? "icon" : "image"
    const id = `asset-${String(index + 1).padStart(3, "0")}`
    return approvedAssetSchema.parse({ id, mediaType, extension, source: path })
  })
  for (const asset of approved) await requireApprovedAssetSource(draft, asset)
  replaceFile(join(draft, FILE), `${JSON.stringify({ schemaVersion: 1, assets: approved })}\n`)
  return approved
}

export const readApprovedAssets = async (draft: string): Promise<readonly ApprovedAsset[]> =>
  documentSchema.parse(JSON.parse(await readFile(join(draft, FILE), "utf8"))).assets

/** Puts them where the pages of a template in this folder look for them. */
export const installAssets = async (draft: string, assets: readonly ApprovedAsset[], folder: string): Promise<void> => {
  for (const asset of assets) {
    const path = join(folder, installedPath(asset))
    await mkdir(dirname(path), { recursive: true })
    const source = await requireApprovedAssetSource(draft, asset)
    // An earlier copy of a read-only picture can't be written over.
    await rm(path, { force: true })
    if (asset.extension !== ".svg") await copyFile(source, path)
    else await writeFile(path, withoutDocumentType(await readFile(source, "utf8")))
  }
}

/** The file from which a template takes it. */
const requireApprovedAssetSource = async (draft: string, asset: ApprovedAsset): Promise<string> => {
  const path = join(draft, asset.source)
  const entry = await lstat(path)
  if (!entry.isFile() || entry.size > LARGEST_ASSET) {
    throw new Error("Template approved asset must be a bounded real file")
  }
  if (extname(path).toLowerCase() !== asset.extension) throw new Error("Template approved asset extension is invalid")
  if (!isInside(await realpath(draft), await realpath(path))) {
    throw new Error("Template approved asset escapes the draft")
  }
  return path
}

/** The name of each file that the import has written, with the path at which pages refer to it. */
export const referencesOf = (assets: readonly ApprovedAsset[]): ReadonlyMap<string, string> =>
  new Map(assets.map((asset) => [basename(asset.source).toLowerCase(), `../${installedPath(asset)}`]))
