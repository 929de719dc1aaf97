import { mkdir } from "node:fs/promises"
import { join } from "node:path"

export const PROJECT_DIRECTORIES = [
  "sources/originals",
  "sources/converted",
  "sources/extracted-images",
  "sources/metadata",
  "analysis",
  "confirm_ui",
  "templates/active",
  "templates/cache",
  "images",
  "icons",
  "audio",
  "notes",
  "svg_output",
  "svg_final",
  "validation",
  "exports",
  "revisions/slides",
  "revisions/project",
  "logs",
] as const

/** What a project has room for. Those that are there stay as they are. */
export const makeProjectFolders = async (projectPath: string): Promise<void> => {
  await Promise.all(PROJECT_DIRECTORIES.map((directory) => mkdir(join(projectPath, directory), { recursive: true })))
}
