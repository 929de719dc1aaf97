/** The folder in which a project keeps its deck as pages to be edited. What the presentation runtime writes is only read. */
export const WORKSPACE_NAME = "native_edit"

/** Where things lie in it, with slashes. */
export const workspacePaths = {
  source: "sources/source.pptx",
  structure: "analysis/native_structure.json",
  pages: "authoring-svg-flat",
  manifest: "authoring-svg-flat/authoring_manifest.json",
  notes: "notes",
  pagePlan: "page_plan.json",
  exports: "exports",
  validation: "validation",
} as const

/** What the deck's pages were when it was converted. */
export const NATIVE_EDIT_IMPORT_BASELINE = "analysis/import_baseline.json"

export const PAGE_FILE_NAME = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}\.svg$/
