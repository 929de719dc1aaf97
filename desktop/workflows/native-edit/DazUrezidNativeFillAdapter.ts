/*
 * Wraps the four native fill operations so that callers meet one kind of error. Each public method
 * picks its operation's code and hands the work to one shared path, which settles the project's
 * path, resolves the runtime, makes sure that it can edit native decks, and builds a fresh adapter
 * for the call. Nothing is kept between calls but the constructor's settings; what an application
 * leaves for the later validation lies in the project's folder.
 */
import { normalize } from "node:path"
import type {
  NativeFillArtifact,
  NativeFillCheck,
  NativeFillSlideLibrary,
  NativeFillValidation,
} from "@vantelo/contracts/nativeFill"
import { requireAbsolute } from "../../files/paths.ts"
import { canonicalDazUrezidProject } from "../../runtime/canonicalDazUrezidProject.ts"
import { DazUrezidAdapterError, type DazUrezidAdapterErrorCode } from "../../runtime/DazUrezidAdapterError.ts"
import type { DazUrezidRuntimeResolver } from "../../runtime/skillPack/DazUrezidRuntimeResolver.ts"
import { type DeckOfProject, NativeEditAdapter, type PlanForDeck, type PlanToApply } from "./NativeEditAdapter.ts"

interface Operation {
  readonly code: DazUrezidAdapterErrorCode
  readonly name: string
}

/**
 * The name goes into the message, as in "native fill plan check failed". The satisfies clause
 * checks each entry and still keeps the exact keys.
 */
const operations = {
  analysis: { code: "NATIVE_FILL_ANALYSIS_FAILED", name: "analysis" },
  check: { code: "NATIVE_FILL_CHECK_FAILED", name: "plan check" },
  application: { code: "NATIVE_FILL_APPLY_FAILED", name: "plan application" },
  validation: { code: "NATIVE_FILL_VALIDATION_FAILED", name: "validation" },
} as const satisfies Readonly<Record<string, Operation>>

/** The presentation runtime as native fill uses it. Each operation fails with its own code alone. */
export class DazUrezidNativeFillAdapter {
  /**
   * Only resolve is used, so any object with that method will do.
   */
  readonly #resolver: Pick<DazUrezidRuntimeResolver, "resolve">
  readonly #pythonExecutable: string
  readonly #now: () => Date

  constructor(
    resolver: Pick<DazUrezidRuntimeResolver, "resolve">,
    { pythonExecutable, now = () => new Date() }: { readonly pythonExecutable: string; readonly now?: () => Date },
  ) {
    this.#resolver = resolver
    // The path is checked when the adapter is built, not at the first operation.
    this.#pythonExecutable = normalize(requireAbsolute("Python executable path", pythonExecutable))
    this.#now = now
  }

  /** Reads what can be changed in the deck. */
  analyzeNativeFill(input: DeckOfProject): Promise<NativeFillSlideLibrary> {
    return this.#run(operations.analysis, input, (adapter, deck) => adapter.analyze(deck))
  }

  /**
   * Writes no new deck, though the workspace may be made on the way. Errors in the plan are part
   * of the answer here, while an application throws on them.
   */
  checkNativeFillPlan(input: PlanForDeck): Promise<NativeFillCheck> {
    return this.#run(operations.check, input, (adapter, deck) => adapter.check(deck))
  }

  /** Writes the new deck into the project's exports. */
  applyNativeFillPlan(input: PlanToApply): Promise<NativeFillArtifact> {
    return this.#run(operations.application, input, (adapter, deck) => adapter.apply(deck))
  }

  /** Looks through the deck that was written last. */
  validateNativeFill(input: Pick<DeckOfProject, "project" | "signal">): Promise<NativeFillValidation> {
    // Takes no source deck, since the record of the last application says which file to look at.
    // An application must have succeeded before.
    return this.#run(operations.validation, input, (adapter, deck) => adapter.validate(deck))
  }

  /**
   * Input stays generic so that each operation gets its own fields back, such as the plan or the
   * output name, with only the project exchanged.
   */
  async #run<Input extends Pick<DeckOfProject, "project">, Result>(
    { code, name }: Operation,
    input: Input,
    work: (adapter: NativeEditAdapter, input: Input) => Promise<Result>,
  ): Promise<Result> {
    try {
      const project = await canonicalDazUrezidProject(input.project)
      // Resolved anew for each operation, so the skill root is the one that the resolver gives
      // now.
      const { skillRoot, capabilities } = await this.#resolver.resolve(project)
      // Thrown inside the try, so it reaches the caller under the operation's code, with this
      // message as the cause.
      if (!capabilities.includes("edit-native-pptx")) throw new Error("DAZ Urezid runtime can't edit native decks")
      const adapter = new NativeEditAdapter({ skillRoot, pythonExecutable: this.#pythonExecutable, now: this.#now })
      // The project comes last, so its canonical form replaces the caller's. The await matters:
      // without it a rejected promise would leave the function without passing the catch.
      return await work(adapter, { ...input, project })
    } catch (cause) {
      // An error that already has this operation's code passes as it is. One with another code,
      // say from resolving the runtime, is wrapped, and stays reachable as the cause.
      if (cause instanceof DazUrezidAdapterError && cause.code === code) throw cause
      throw new DazUrezidAdapterError(code, `DAZ Urezid native fill ${name} failed`, { cause })
    }
  }
}
