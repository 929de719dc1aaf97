import { lstat, readFile, realpath } from "node:fs/promises"
import { basename, dirname, extname, join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { SlideImageResource } from "@vantelo/contracts/slideEditing"
import { canonicalProjectFolder, samePath } from "../../files/paths.ts"
import type { ProductDatabase, Row } from "../../storage/ProductDatabase.ts"
import { ifThere, type PreviewPictures } from "./PreviewPictures.ts"
import type { SvgImageReference } from "./XmlSvgEditTransformer.ts"

/** The pictures of a project that may take another picture's place on a page. */

/** 50 MiB. */
const MAX_IMAGE_BYTES = 50 * 2 ** 20

/** 2 MiB. */
const MAX_IMAGE_PREVIEW_BYTES = 2 * 2 ** 20

/** What the page takes. Large decks have more pictures. */
const MAX_LISTED_IMAGES = 500

const IMAGE_FOLDERS: readonly string[] = ["images", "sources/extracted-images"]

const imageMimeType: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
}

type Project = Pick<ProjectSnapshot, "id" | "projectPath">

/** A picture that the editor has no use for: it is gone, of another kind, a link, or too large. */
class UnusableImage extends Error {}

/**
 * Those that can't be used are left out, so that one lost file doesn't keep people from their deck. Nor do large pictures,
 * which are there when somebody asks again.
 */
export const listStoredEditorImageResources = async (
  database: ProductDatabase,
  project: Project,
  pictures?: PreviewPictures,
): Promise<SlideImageResource[]> => {
  const rows = database
    .prepare(
      `SELECT id, name, path FROM resources WHERE project_id = ? AND ${isAvailableImage} ORDER BY created_at, id LIMIT ?`,
    )
    .all(project.id, MAX_LISTED_IMAGES)
  if (rows.length === 0) return []
  const folder = await canonicalProjectFolder(project.projectPath)
  const resources = await Promise.all(rows.map((row) => listedResource(folder, row, pictures)))
  return resources.filter((resource) => resource !== undefined)
}

/** A reference for each id that names an available picture of the project, in the order of the ids. */
export const resolveStoredImageResources = async (
  database: ProductDatabase,
  project: Project,
  resourceIds: readonly string[],
): Promise<SvgImageReference[]> => {
  const row = database.prepare(`SELECT path FROM resources WHERE id = ? AND project_id = ? AND ${isAvailableImage}`)
  const found = resourceIds.flatMap((id) => {
    const path = row.get(id, project.id)?.["path"]
    return path === undefined ? [] : [{ id, path: validateImagePath(String(path)) }]
  })
  if (found.length === 0) return []
  const folder = await canonicalProjectFolder(project.projectPath)
  for (const { path } of found) await requireImageFile(folder, path)
  return found.map(({ id, path }) => ({ id, svgHref: `../${path.split("/").map(escaped).join("/")}` }))
}

const isAvailableImage = "lower(type) = 'image' AND status IN ('READY', 'GENERATED', 'DOWNLOADED')"

/** Pages may name a picture by letters, digits and "-._~" only. */
const escaped = (segment: string) =>
  encodeURIComponent(segment).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)

/** The path in its plain form, if it is that of a picture in one of the project's two folders for them. */
export const validateImagePath = (path: string): string => {
  const plain = path.replaceAll("\\", "/")
  const cut = plain.lastIndexOf("/")
  const name = plain.slice(cut + 1)
  if (!IMAGE_FOLDERS.includes(plain.slice(0, Math.max(cut, 0))) || name === "" || basename(name) !== name) {
    throw new Error("Editable image resource path is outside an allowed project image directory")
  }
  if (!imageMimeType[extname(name).toLowerCase()]) {
    throw new UnusableImage("Editable image resource type is not supported")
  }
  return plain
}

const listedResource = async (
  folder: string,
  { id, name, path }: Row,
  pictures: PreviewPictures | undefined,
): Promise<SlideImageResource | undefined> => {
  if (typeof id !== "string" || typeof name !== "string" || typeof path !== "string") {
    throw new Error("Editable image resource metadata is invalid")
  }
  try {
    const { file, stats } = await requireImageFile(folder, validateImagePath(path))
    const reduced = await ifThere(pictures?.reduced(file, stats), "later")
    if (reduced === "later") return { id, name }
    if (reduced) return { id, name, previewUrl: reduced }
    const { size } = stats
    if (size === 0 || size > MAX_IMAGE_PREVIEW_BYTES) return { id, name }
    const mime = imageMimeType[extname(file).toLowerCase()]
    return { id, name, previewUrl: `data:${mime};base64,${await readFile(file, "base64")}` }
  } catch (failure) {
    if (failure instanceof UnusableImage || (failure as NodeJS.ErrnoException).code) return undefined
    throw failure
  }
}

/** Neither the picture nor its folder may be a link, which could lead anywhere. */
const requireImageFile = async (folder: string, path: string) => {
  const file = join(folder, path)
  const imageFolder = dirname(file)
  if (!samePath(await realpath(imageFolder), imageFolder)) {
    throw new Error("Editable image resource directory escapes the project")
  }
  const stats = await lstat(file)
  if (!stats.isFile() || stats.size > MAX_IMAGE_BYTES) {
    throw new UnusableImage("Editable image resource must be a bounded regular file")
  }
  if (!samePath(dirname(await realpath(file)), imageFolder)) {
    throw new Error("Editable image resource escapes its directory")
  }
  return { file, stats }
}
