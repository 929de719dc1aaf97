import { isDeepStrictEqual } from "node:util"
import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import type { Stage1ConfirmPayload } from "@vantelo/contracts/confirmUiStrategy"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { exists } from "../../runtime/presence.ts"
import { boundTemplateSelectionKeys } from "./confirmationStages.ts"
import { invalid } from "./StandardConfirmationError.ts"

/** What the answer to the strategy says of templates, held against those that there are. */

/** A project that was made with a template follows that one, and no other. */
export const requireBoundTemplate = (
  { template }: ProjectSnapshot,
  pending: ConfirmationRecord,
  { template_selection }: Stage1ConfirmPayload,
): void => {
  if (!template || pending.stage !== "stage1") return
  const wanted = keysOf(pending.recommendation, template)
  const isWanted =
    template_selection.mode === "templates" && isDeepStrictEqual(template_selection.selection_keys, wanted)
  if (!isWanted) throw invalid("Confirmed template does not match the Project binding")
}

/** The user's own templates that were chosen and deleted since. No outline could be written for them. */
const deletedTemplates = async (asked: ConfirmationRecord, { template_selection }: Stage1ConfirmPayload) => {
  if (asked.stage !== "stage1") return []
  const keys: readonly string[] = template_selection.selection_keys
  const chosen = asked.recommendation.template_options.explicit.filter(({ key }) => keys.includes(key))
  const found = await Promise.all(chosen.map(({ workspace_root }) => exists(workspace_root)))
  return chosen.filter((_, index) => !found[index])
}

export const requireChosenTemplates = async (
  pending: ConfirmationRecord,
  payload: Stage1ConfirmPayload,
): Promise<void> => {
  const [deleted] = await deletedTemplates(pending, payload)
  if (deleted) throw invalid(`The template "${deleted.label}" was deleted`)
}

/** Where nothing is left to follow, the deck gets a look of its own. */
export const withoutDeletedTemplates = async (
  confirmed: ConfirmationRecord,
  payload: Stage1ConfirmPayload,
): Promise<Stage1ConfirmPayload> => {
  const deleted = (await deletedTemplates(confirmed, payload)).map(({ key }) => key)
  if (deleted.length === 0) return payload
  const selection_keys = payload.template_selection.selection_keys.filter((key) => !deleted.includes(key))
  const template_selection =
    selection_keys.length > 0
      ? { mode: "templates" as const, selection_keys }
      : { mode: "free_design" as const, selection_keys: [] }
  return { ...payload, template_selection }
}

const keysOf = (...bound: Parameters<typeof boundTemplateSelectionKeys>) => {
  try {
    return boundTemplateSelectionKeys(...bound)
  } catch (cause) {
    throw invalid("Project-bound template is unavailable", cause)
  }
}
