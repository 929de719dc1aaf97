import { realpathSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import type { UserTemplateDraft } from "@vantelo/contracts/userTemplateDraft"
import { samePath } from "@vantelo/desktop/files/paths"
import { findDraft } from "@vantelo/desktop/templates/library/SqliteUserTemplateRepository"
import { type PluginOptions, type PluginServices, templatesRoot } from "./PluginServices.ts"
import { realPath } from "./realPath.ts"
import type { ToolContext } from "./Tool.ts"

export interface BoundDraft {
  readonly draft: UserTemplateDraft
  /** Free of links. */
  readonly folder: string
}

/** The template that is being made in the folder of the session. Its own id and kind may be named, and no others. */
export const boundDraft = (
  { database }: Pick<PluginServices, "database">,
  options: Pick<PluginOptions, "databasePath">,
  { directory }: Pick<ToolContext, "directory">,
  { draftId, kind }: { readonly draftId: string; readonly kind: TemplateAssetKind },
): BoundDraft => {
  const folder = realpathSync(directory)
  const drafts = join(templatesRoot(options), "drafts")
  const draft = samePath(dirname(folder), realPath(drafts)) ? findDraft(database, basename(folder)) : undefined
  if (draft?.status !== "GENERATING" || draft.id !== draftId || draft.recommendation?.kind !== kind) {
    const advice = "It can change nothing here: call no other tool, and say so in one sentence."
    throw new Error(`Tessaret Session is not bound to this Vantelo template draft. ${advice}`)
  }
  return { draft, folder }
}
