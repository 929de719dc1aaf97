/*
 * Turns the template selections of a project into a list of entries to copy or write, and hands
 * that list over in a single call. Selections are grouped by the real path of their workspace.
 * Each group adds a rewritten design spec per selection, its images and icons, and its page files
 * if it holds the structural kind. Checks that fail throw while the list is still being built, so
 * nothing is installed by then. A project bound at its creation also gets a marker, which lets a
 * later run return early.
 */
import { readFile, realpath, stat } from "node:fs/promises"
import { join, relative } from "node:path"
import type { ProjectTemplateBinding } from "@vantelo/contracts/projectTemplate"
import { canonicalProjectFolder, isInside, samePath } from "../../files/paths.ts"
import { readIfThere } from "../../files/readIfThere.ts"
import { installedSpec } from "./installedSpec.ts"
import { type InstallationEntry, installTemplateMapping } from "./installTemplateMapping.ts"
import {
  projectTemplateSelection,
  type ProjectTemplateSelection,
  type TemplateSelection,
} from "./projectTemplateSelection.ts"
import { portableAssets, selectedDesignSpec, structuralFiles } from "./templateWorkspace.ts"

/** Tells which template a project was given without asking its user. */
const MARKER = join("templates", ".installed-template.json")

export interface TemplateInstallation {
  readonly projectPath: string
  readonly skillRoot: string
}

/** Copies the templates of a project to where its pages find them. Doing it again changes nothing. */
export const installTemplateWorkspace = async (
  installation: TemplateInstallation,
): Promise<"free-design" | "installed"> => {
  const [project, skillRoot] = await Promise.all([
    canonicalProjectFolder(installation.projectPath),
    realpath(installation.skillRoot),
  ])
  const selection = await projectTemplateSelection(project)
  if (selection.selections.length === 0) return "free-design"
  // Selections that the user confirmed come without a binding, so they have no marker and go
  // through the whole mapping on every run.
  const marker = selection.binding && markerOf(project, selection.binding)
  if (marker && readIfThere(marker.destination) === marker.text) return "installed"

  const entries: InstallationEntry[] = []
  // Chosen across all workspaces, with layout before deck: if one workspace gives a layout and
  // another a deck, only the pages of the layout's workspace are copied.
  const structural = structuralKind(selection.selections)
  for (const [workspace, selections] of await resolveRoots(selection, skillRoot)) {
    entries.push(...(await mapSpecs({ project, skillRoot, workspace }, selections)))
    const files = [
      ...(await assetsFor(workspace, selections)),
      ...(selections.some(({ kind }) => kind === structural) ? await structuralFiles(workspace) : []),
    ]
    entries.push(...files.map((path) => ({ source: join(workspace, path), destination: join(project, path) })))
  }
  await installTemplateMapping(marker ? [...entries, marker] : entries)
  return "installed"
}

const markerOf = (project: string, binding: ProjectTemplateBinding) => ({
  destination: join(project, MARKER),
  text: `${JSON.stringify(binding)}\n`,
})

/** Only one of the templates can say which pages there are. */
const structuralKind = (selections: readonly TemplateSelection[]) =>
  (["layout", "deck"] as const).find((structural) => selections.some(({ kind }) => kind === structural))

/** The selections by the workspace from which they come. */
const resolveRoots = async ({ selections, explicitRoots }: ProjectTemplateSelection, skillRoot: string) => {
  const roots = await Promise.all(
    selections.map((selection) => resolveWorkspaceRoot(selection, explicitRoots, skillRoot)),
  )
  // `indexOf` finds a selection by identity, so its position matches that of its root in `roots`
  // even if two selections have equal content.
  return Map.groupBy(selections, (selection) => roots[selections.indexOf(selection)] as string)
}

const resolveWorkspaceRoot = async (
  { source, workspace_root: given }: TemplateSelection,
  explicitRoots: readonly string[],
  skillRoot: string,
): Promise<string> => {
  const root = await realpath(given).catch(() => undefined)
  if (root === undefined || !(await stat(root)).isDirectory()) {
    throw new Error(`Template workspace root is unavailable: ${given}`)
  }
  // An explicit root must itself be one of the authorized folders, while a library root may lie
  // anywhere below the skill root. Both are compared after links are resolved, so a link inside
  // the pack that leads elsewhere is refused.
  if (source === "explicit" && !explicitRoots.some((authorized) => samePath(authorized, root))) {
    throw new Error("Explicit template workspace was not authorized by template options")
  }
  if (source === "library" && !samePath(skillRoot, root) && !isInside(skillRoot, root)) {
    throw new Error("Library template workspace root escapes the DAZ Urezid skill root")
  }
  return root
}

interface Places {
  readonly project: string
  readonly skillRoot: string
  readonly workspace: string
}

const mapSpecs = ({ project, skillRoot, workspace }: Places, selections: readonly TemplateSelection[]) =>
  Promise.all(
    selections.map(async (selection): Promise<InstallationEntry> => {
      const { path, id } = await selectedDesignSpec(workspace, selection)
      // `relative` gives an empty string when the workspace is the skill root itself, and then the
      // full path is shown. With a skill root `/pack`, the workspace `/pack/a` of a library
      // selection reads `a (library)`.
      const origin = `${relative(skillRoot, workspace) || workspace} (${selection.source})`
      return {
        destination: join(project, "templates", `design_spec.${selection.kind}.${id}.md`),
        text: installedSpec(await readFile(path, "utf8"), origin),
      }
    }),
  )

const assetsFor = async (workspace: string, selections: readonly TemplateSelection[]): Promise<readonly string[]> => {
  const assets = await portableAssets(workspace)
  // Judged per workspace: a style may share its folder with pictures as soon as a layout or deck
  // is selected from that same folder.
  if (assets.length > 0 && selections.every(({ kind }) => kind === "style")) {
    throw new Error("A Style-only template workspace cannot carry images or icons")
  }
  return assets
}
