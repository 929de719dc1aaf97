/*
 * Keeps three JSON documents of a beautify project: the content lock, the plan and the validation.
 * They build on each other through digests and revisions: the lock cannot be replaced by other
 * content, the plan advances through drafts until it is confirmed, and a validation is accepted
 * only for that confirmed plan. Each save that depends on an earlier document reads it first. No
 * await lies between this read and the write, so no other call in the process can slip in between;
 * adding one would open that gap.
 */
import {
  beautifyContentLockSchema,
  beautifyPlanSchema,
  beautifyValidationSchema,
  type BeautifyContentLock,
  type BeautifyPlan,
  type BeautifyValidation,
} from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { isSameRecord, needsSaving } from "./planRevision.ts"
import { WorkflowDocuments, type WorkflowDocument } from "./WorkflowDocuments.ts"

const lock: WorkflowDocument<BeautifyContentLock> = {
  path: "analysis/beautify-content-lock.json",
  schema: beautifyContentLockSchema,
  invalid: "Beautify content lock is invalid",
}
const plan: WorkflowDocument<BeautifyPlan> = {
  path: "analysis/beautify-plan.json",
  schema: beautifyPlanSchema,
  invalid: "Beautify Plan is invalid",
}
const validation: WorkflowDocument<BeautifyValidation> = {
  path: "validation/beautify-validation.json",
  schema: beautifyValidationSchema,
  invalid: "Beautify Validation is invalid",
}

/** What a deck says, how it is to look, and whether the result kept the words. */
export class LocalBeautifyArtifactStore {
  readonly #documents = new WorkflowDocuments("beautify-pptx", "Beautify")

  async loadLock(project: ProjectSnapshot): Promise<BeautifyContentLock | undefined> {
    return this.#documents.read(project, lock)
  }

  async loadPlan(project: ProjectSnapshot): Promise<BeautifyPlan | undefined> {
    return this.#documents.read(project, plan)
  }

  async loadValidation(project: ProjectSnapshot): Promise<BeautifyValidation | undefined> {
    return this.#documents.read(project, validation)
  }

  /** The first lock stays for good. Saving an equal one again does nothing. */
  async saveLock(project: ProjectSnapshot, content: BeautifyContentLock): Promise<void> {
    // Equality is judged by the two digests alone. The source is compared first, so a changed
    // source file gets its own message.
    const current = this.#documents.read(project, lock)
    const next = beautifyContentLockSchema.parse(content)
    if (!current) return this.#documents.write(project, lock, next)
    if (next.sourceDigest !== current.sourceDigest) {
      throw new Error("Beautify content lock source cannot change after analysis")
    }
    if (next.contentDigest !== current.contentDigest) throw new Error("Beautify content lock cannot be rewritten")
  }

  /** Saves the first plan, or the successor of the plan that has the expected revision. */
  async savePlan(project: ProjectSnapshot, content: BeautifyPlan, expectedRevision?: number): Promise<void> {
    const current = this.#documents.read(project, plan)
    const next = beautifyPlanSchema.parse(content)
    // When nothing needs saving, the call has to end here: validatePlanChange refuses an identical
    // plan, whether it is a draft or confirmed.
    if (!needsSaving(current, next, expectedRevision, "Beautify Plan revision is stale")) return
    validatePlanChange(current, next)
    this.#documents.write(project, plan, next)
  }

  async saveValidation(project: ProjectSnapshot, content: BeautifyValidation): Promise<void> {
    const current = this.#documents.read(project, plan)
    const next = beautifyValidationSchema.parse(content)
    // A missing plan fails here too. With a confirmed plan at revision 3, a validation for
    // revision 2 is refused, and so is one for revision 3 with another content digest.
    if (
      current?.status !== "confirmed" ||
      current.revision !== next.planRevision ||
      current.contentDigest !== next.contentDigest
    ) {
      throw new Error("Beautify Validation does not match the confirmed Plan")
    }
    this.#documents.write(project, validation, next)
  }
}

/**
 * These facts have to stay equal from one revision to the next; everything else in a draft may
 * change.
 */
const sourceFacts = ({ contentDigest, pageCount, canvas, warnings }: BeautifyPlan) => [
  contentDigest,
  pageCount,
  canvas,
  warnings,
]

/** Drafts follow each other under the next number, and the last one is confirmed as it stands. */
export const validatePlanChange = (current: BeautifyPlan | undefined, next: BeautifyPlan): void => {
  if (!current) {
    if (next.revision !== 0) throw new Error("Initial Beautify Plan revision must be zero")
    return
  }
  if (!isSameRecord(sourceFacts(current), sourceFacts(next))) {
    throw new Error("Beautify Plan cannot change locked source facts")
  }
  // Confirmation is final: after it even a draft with the next number is refused.
  if (current.status === "confirmed") throw new Error("Confirmed Beautify Plan cannot be changed")
  // From a draft at revision 2, the same content confirmed at 2 is accepted, and so is a new draft
  // at 3. A confirmed plan at 3 or a draft at 4 is refused, so confirming never brings in changes
  // that were not saved as a draft before.
  if (next.revision === current.revision) {
    if (!isSameRecord(next, { ...current, status: "confirmed" })) {
      throw new Error("Only an unchanged draft Beautify Plan can be confirmed without a revision advance")
    }
  } else if (next.status !== "draft" || next.revision !== current.revision + 1) {
    throw new Error("Beautify Plan revision must advance by one")
  }
}
