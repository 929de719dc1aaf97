/*
 * Finds the design spec, the page files and the pictures inside a workspace folder. Both the
 * search for specs and the recursive file listing read folders through one helper, which treats a
 * missing or linked folder as empty. The spec's id comes from its file name or else from its front
 * matter, and is checked before it is returned.
 */
import { lstat, readdir, readFile } from "node:fs/promises"
import { basename, join } from "node:path"
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import { DESIGN_SPEC, isDesignSpec, kindOfDesignSpec } from "./designSpecName.ts"
import type { TemplateSelection } from "./projectTemplateSelection.ts"

/** A folder with one or more templates: what they say about design, their pages and their pictures. */

const ID = /^[\p{L}\p{Nd}_][\p{L}\p{Nd}_.-]*$/u

/** Decks that were exported from the template, which is no part of it. */
const EXPORTS = "exports"

export interface DesignSpec {
  readonly path: string
  readonly id: string
}

/** What the workspace says about the selected kind of template. */
export const selectedDesignSpec = async (workspace: string, selection: TemplateSelection): Promise<DesignSpec> => {
  const path = specForSelection(await listDesignSpecs(workspace), selection.kind)
  const id = idOfName(basename(path)) ?? frontmatterId(await readFile(path, "utf8"), selection.kind)
  // The id becomes part of a file name at installation, so a slash or a leading dot is refused. An
  // id that was not found arrives here as an empty string and fails too.
  if (!ID.test(id)) throw new Error(`Template Design Spec has an invalid id: ${id}`)
  if (selection.source === "library" && id !== selection.id) {
    throw new Error(`Library template id does not match its Design Spec: ${selection.id}`)
  }
  return { path, id }
}

/**
 * Specs are either all qualified by kind or a single bare one, which may lie in `templates` or, if
 * that has none, at the top of the workspace.
 */
const listDesignSpecs = async (workspace: string): Promise<readonly string[]> => {
  const templates = join(workspace, "templates")
  const names = await fileNames(templates)
  const qualified = names.filter((name) => kindOfDesignSpec(name)).toSorted()
  if (names.includes(DESIGN_SPEC)) {
    if (qualified.length === 0) return [join(templates, DESIGN_SPEC)]
    throw new Error("Template workspace mixes bare and kind-qualified Design Specs")
  }
  if (qualified.length > 0) return qualified.map((name) => join(templates, name))
  if ((await fileNames(workspace)).includes(DESIGN_SPEC)) return [join(workspace, DESIGN_SPEC)]
  throw new Error(`Template workspace is missing a Design Spec: ${workspace}`)
}

const specForSelection = (specs: readonly string[], kind: TemplateAssetKind): string => {
  // A bare spec has no kind in its name and therefore serves whichever kind was selected. Among
  // several specs of the same kind, the first in sorted order wins.
  const spec = specs.find((path) => [undefined, kind].includes(kindOfDesignSpec(basename(path))))
  if (spec === undefined) throw new Error(`Template workspace does not expose selected kind: ${kind}`)
  return spec
}

const idOfName = (name: string) => {
  const kind = kindOfDesignSpec(name)
  // For the kind `deck`, `design_spec.deck.board.md` loses its first 17 characters and the ending,
  // which leaves `board`.
  return kind && name.slice(`design_spec.${kind}.`.length, -".md".length)
}

const frontmatterId = (spec: string, kind: TemplateAssetKind): string => {
  // The search starts at 4 to get past the opening `---` line. Without a closing line `indexOf`
  // gives -1, which becomes an empty front matter rather than a cut from the end.
  const frontmatter = spec.slice(0, Math.max(0, spec.indexOf("\n---", 4)))
  const value = (key: string) => new RegExp(`^${key}:[ \\t]*(["']?)([^\\s"']+)\\1\\s*$`, "m").exec(frontmatter)?.[2]
  return value(`${kind}_id`) ?? value("id") ?? ""
}

/** The files of a template's pages, relative to the workspace. */
export const structuralFiles = async (workspace: string): Promise<readonly string[]> =>
  (await listFiles(workspace, "templates")).filter((path) => !isDesignSpec(basename(path)))

/** The pictures that a template brings along, relative to the workspace. */
export const portableAssets = async (workspace: string): Promise<readonly string[]> =>
  (await Promise.all(["images", "icons"].map((folder) => listFiles(workspace, folder)))).flat()

/**
 * Paths stay relative to the workspace through the recursion, and `exports` is skipped at every
 * depth. A link counts as neither folder nor file here, so it is dropped.
 */
const listFiles = async (workspace: string, folder: string): Promise<readonly string[]> => {
  const entries = await entriesOf(join(workspace, folder))
  const found = entries
    .filter(({ name }) => name !== EXPORTS)
    .toSorted((one, other) => (one.name < other.name ? -1 : 1))
    .map(async (entry) => {
      const path = join(folder, entry.name)
      if (entry.isDirectory()) return listFiles(workspace, path)
      return entry.isFile() ? [path] : []
    })
  return (await Promise.all(found)).flat()
}

const fileNames = async (folder: string) =>
  (await entriesOf(folder)).filter((entry) => entry.isFile()).map(({ name }) => name)

/** A link could lead to files that are no part of the template. */
const entriesOf = async (folder: string) => {
  try {
    if ((await lstat(folder)).isSymbolicLink()) return []
    return await readdir(folder, { withFileTypes: true })
  } catch (failure) {
    // A template need not have every folder, such as `icons`. Other failures, such as denied
    // access, are passed on so that they don't look like an empty folder.
    if ((failure as NodeJS.ErrnoException).code === "ENOENT") return []
    throw failure
  }
}
