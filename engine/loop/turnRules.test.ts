/*
 * Checks that what a turn forbids also binds the prompts that its tools send, by looking at the
 * input that reaches a stub.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import type { PromptInput } from "../tool/PromptOperations.ts"
import { withinTurn } from "./turnRules.ts"

it.effect("who helps in a turn may do no more than the turn itself", () =>
  Effect.gen(function* () {
    const asked: Array<PromptInput> = []
    const operations = withinTurn(
      {
        cancel: () => Effect.void,
        resolvePromptParts: () => Effect.succeed([]),
        // Records the input and never ends, so the prompt has to run in a fiber of its own that
        // starts at once.
        prompt: (input) => Effect.sync(() => void asked.push(input)).pipe(Effect.andThen(Effect.never)),
      },
      { tools: { bash: false, read: true } },
    )
    const prompt = operations.prompt({
      sessionID: SessionID.make("ses_1"),
      parts: [],
      tools: { bash: true, task: false },
    })
    yield* Effect.forkChild(prompt, { startImmediately: true })
    // The turn's false beats the helper's true for bash. Its true for read isn't passed on, and
    // the helper's own ban on task stays.
    assert.deepStrictEqual(asked[0]?.tools, { bash: false, task: false })
  }),
)
