/*
 * Keeps five JSON documents of a native-fill project: the slide library, the plan, its check, the
 * artifact and the validation. The plan is the one with rules: it carries a revision, and a save
 * must follow on from the stored one. The others are simply written over what was there. When the
 * source files change, plan and check are removed together, which starts the count of revisions
 * again.
 */
import {
  nativeFillArtifactSchema,
  nativeFillCheckSchema,
  nativeFillPlanSchema,
  nativeFillSlideLibrarySchema,
  nativeFillValidationSchema,
  type NativeFillArtifact,
  type NativeFillCheck,
  type NativeFillPlan,
  type NativeFillSlideLibrary,
  type NativeFillValidation,
} from "@vantelo/contracts/nativeFill"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { isSameRecord, needsSaving } from "./planRevision.ts"
import { WorkflowDocuments, type WorkflowDocument } from "./WorkflowDocuments.ts"

/**
 * A field is undefined as long as its document has not been stored, so callers can tell from this
 * how far the workflow has come.
 */
export interface NativeFillArtifacts {
  readonly library?: NativeFillSlideLibrary | undefined
  readonly plan?: NativeFillPlan | undefined
  readonly check?: NativeFillCheck | undefined
  readonly artifact?: NativeFillArtifact | undefined
  readonly validation?: NativeFillValidation | undefined
}

/**
 * Takes the type of the content from the schema, so that reads and writes of a document are typed
 * alike. All five share one message when a document is invalid.
 */
const documentAt = <Content>(path: WorkflowDocument<Content>["path"], schema: WorkflowDocument<Content>["schema"]) => ({
  path,
  schema,
  invalid: "Native fill artifact is invalid",
})

const library = documentAt("analysis/native-fill-library.json", nativeFillSlideLibrarySchema)
const plan = documentAt("analysis/native-fill-plan.json", nativeFillPlanSchema)
const check = documentAt("validation/native-fill-check.json", nativeFillCheckSchema)
const artifact = documentAt("validation/native-fill-artifact.json", nativeFillArtifactSchema)
const validation = documentAt("validation/native-fill-validation.json", nativeFillValidationSchema)

/** What the native-fill workflow knows of a deck, its plan and the result. */
export class LocalNativeFillArtifactStore {
  readonly #documents = new WorkflowDocuments("fill-native-pptx", "Native fill")

  async load(project: ProjectSnapshot): Promise<NativeFillArtifacts> {
    return {
      library: this.#documents.read(project, library),
      plan: this.#documents.read(project, plan),
      check: this.#documents.read(project, check),
      artifact: this.#documents.read(project, artifact),
      validation: this.#documents.read(project, validation),
    }
  }

  async saveLibrary(project: ProjectSnapshot, content: NativeFillSlideLibrary): Promise<void> {
    this.#documents.write(project, library, content)
  }

  async saveCheck(project: ProjectSnapshot, content: NativeFillCheck): Promise<void> {
    this.#documents.write(project, check, content)
  }

  /** Forgets a plan that was made from other files, with its check. */
  async removePlan(project: ProjectSnapshot): Promise<void> {
    // The check goes too, because it would otherwise be taken for one of the next plan. With no
    // plan stored, savePlan accepts revision 0 again and nothing else.
    this.#documents.remove(project, plan)
    this.#documents.remove(project, check)
  }

  async saveArtifact(project: ProjectSnapshot, content: NativeFillArtifact): Promise<void> {
    this.#documents.write(project, artifact, content)
  }

  async saveValidation(project: ProjectSnapshot, content: NativeFillValidation): Promise<void> {
    this.#documents.write(project, validation, content)
  }

  /** Saves the first plan, or the successor of the plan that has the expected revision. */
  async savePlan(project: ProjectSnapshot, content: NativeFillPlan, expectedRevision?: number): Promise<void> {
    const current = this.#documents.read(project, plan)
    const next = nativeFillPlanSchema.parse(content)
    // Has to come before requireSuccessor, which refuses a plan identical to the stored one.
    if (!needsSaving(current, next, expectedRevision, "Native fill Plan revision is stale")) return
    requireSuccessor(current, next)
    this.#documents.write(project, plan, next)
  }
}

/** A plan is confirmed as it stands, or changed under the next number, even after it was confirmed. */
const requireSuccessor = (current: NativeFillPlan | undefined, next: NativeFillPlan) => {
  // With a draft at revision 2, the same content confirmed at 2 is accepted, and so is any plan at
  // 3, whatever its status. With a confirmed plan at 2, another plan at 2 is refused but one at 3
  // is accepted. Revisions 1 and 4 fail in both cases.
  if (!current) {
    if (next.revision !== 0) throw new Error("Initial native fill Plan revision must be zero")
  } else if (next.revision === current.revision) {
    // Compares the new plan with the stored draft after changing only its status, so an edit made
    // along with the confirmation is noticed.
    if (current.status !== "draft" || !isSameRecord(next, { ...current, status: "confirmed" })) {
      throw new Error("Only an unchanged draft Plan can be confirmed without a revision advance")
    }
  } else if (next.revision !== current.revision + 1) {
    throw new Error("Native fill Plan revision must advance by one")
  }
}
