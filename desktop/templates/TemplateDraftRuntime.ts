/*
 * Runs the skill pack's template work on a draft: analysis, preparation, validation and the check
 * against another version. Each public method opens the draft through `#open`, which resolves the
 * folder and the version that the draft names, and hands folder and runner to a function that does
 * the work. `failingAs` surrounds it all, so callers meet one error code per operation, with the
 * original failure as its cause. The class keeps no state between calls.
 */
import type { TemplateAssetKind } from "@vantelo/contracts/projectTemplate"
import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import { canonicalProjectFolder } from "../files/paths.ts"
import { DazUrezidAdapterError, type DazUrezidAdapterErrorCode } from "../runtime/DazUrezidAdapterError.ts"
import { type DazUrezidRuntimeResolver, requireProjectRef } from "../runtime/skillPack/DazUrezidRuntimeResolver.ts"
import { PythonRunner } from "../runtime/skillPack/PythonRunner.ts"
import {
  analyzeTemplateSource,
  type AuthoringEvidence,
  prepareTemplateSource,
  type TemplateAnalysis,
} from "./source/readTemplateSource.ts"
import { type TemplateVerdict, validateTemplateDraft } from "./validation/validateTemplateDraft.ts"

/** A draft, or a template's copy, with the version of the skill pack that works on it. */
export type TemplateDraftRef = DazUrezidProjectRef

interface DraftTask {
  readonly draft: TemplateDraftRef
  readonly signal: AbortSignal
}

export interface CompatibilityCheck extends DraftTask {
  readonly kind: TemplateAssetKind
  /** With which the template was published. */
  readonly sourceRuntimeVersion: string
}

/**
 * Compatible means that the versions are equal and nothing was validated. Migratable means that
 * they differ and the validation passed. The reason tells whether the version can't make templates
 * at all or this template failed its validation.
 */
export type Compatibility =
  | { readonly outcome: "compatible" | "migratable"; readonly runtimeVersion: string }
  | {
      readonly outcome: "incompatible"
      readonly runtimeVersion: string
      readonly reason: "capability-unavailable" | "validation-failed"
    }

/** What the skill pack does for the user's own templates. */
export class TemplateDraftRuntime {
  readonly #resolver: Pick<DazUrezidRuntimeResolver, "resolve">
  readonly #pythonExecutable: string

  constructor(resolver: Pick<DazUrezidRuntimeResolver, "resolve">, pythonExecutable: string) {
    this.#resolver = resolver
    this.#pythonExecutable = pythonExecutable
  }

  async analyzeTemplate({ draft, signal }: DraftTask): Promise<TemplateAnalysis> {
    // Opening happens inside the wrapper, so an unusable folder or version is reported under the
    // same code as a failed analysis.
    return failingAs("TEMPLATE_ANALYSIS_FAILED", "DAZ Urezid template analysis failed", async () =>
      analyzeTemplateSource({ ...(await this.#open(draft)), signal }),
    )
  }

  async createTemplate({ draft, signal }: DraftTask): Promise<AuthoringEvidence> {
    return failingAs("TEMPLATE_CREATION_FAILED", "DAZ Urezid template preparation failed", async () =>
      prepareTemplateSource({ ...(await this.#open(draft)), signal }),
    )
  }

  async validateTemplate({
    draft,
    ...validation
  }: DraftTask & { readonly kind: TemplateAssetKind; readonly preview: boolean }): Promise<TemplateVerdict> {
    // `#open` returns a folder path also named `draft`. The reference was taken out of
    // `validation` above, as it would otherwise overwrite that path in the spread.
    return failingAs("TEMPLATE_VALIDATION_FAILED", "DAZ Urezid template validation failed", async () =>
      validateTemplateDraft({ ...(await this.#open(draft)), ...validation }),
    )
  }

  /** Whether a published template can go on with the version that the draft names. It may be mended for that. */
  async checkTemplateCompatibility(check: CompatibilityCheck): Promise<Compatibility> {
    return failingAs("TEMPLATE_COMPATIBILITY_FAILED", "DAZ Urezid compatibility check failed", async () => {
      // Resolved here ahead of `#open`, because a missing capability is a regular answer of this
      // check, whereas `#open` throws for it.
      const { version: runtimeVersion, capabilities } = await this.#resolver.resolve(check.draft)
      if (!capabilities.includes("create-template")) {
        return { outcome: "incompatible", runtimeVersion, reason: "capability-unavailable" }
      }
      if (check.sourceRuntimeVersion === runtimeVersion) return { outcome: "compatible", runtimeVersion }
      const { kind, signal } = check
      // Only the verdict counts here, so no preview is asked for.
      const { passed } = await validateTemplateDraft({
        ...(await this.#open(check.draft)),
        kind,
        signal,
        preview: false,
      })
      if (passed) return { outcome: "migratable", runtimeVersion }
      return { outcome: "incompatible", runtimeVersion, reason: "validation-failed" }
    })
  }

  async #open(input: TemplateDraftRef): Promise<{ readonly draft: string; readonly runner: PythonRunner }> {
    // The reference is checked before its path is used, and the rest works with what the check
    // returns.
    const reference = requireProjectRef(input)
    const draft = await canonicalProjectFolder(reference.projectPath)
    const { skillRoot, capabilities } = await this.#resolver.resolve(reference)
    if (!capabilities.includes("create-template")) throw new Error("The skill pack can't make templates")
    // Made anew for each call, since the skill pack's folder depends on the version that the draft
    // names.
    return { draft, runner: new PythonRunner({ skillRoot, pythonExecutable: this.#pythonExecutable }) }
  }
}

const failingAs = async <Result>(
  code: DazUrezidAdapterErrorCode,
  message: string,
  work: () => Promise<Result>,
): Promise<Result> => {
  try {
    // The await is needed: a promise returned as it is would reject outside this try and reach the
    // caller without its code.
    return await work()
  } catch (cause) {
    // Whatever `work` throws ends up here, an abort by the signal too; look at `cause` to tell
    // them apart.
    throw new DazUrezidAdapterError(code, message, { cause })
  }
}
