/*
 * Loads the same two statements in both orders into one policy service and checks that the later
 * match gives the verdict, or the fallback while nothing is loaded.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Policy from "./Policy.ts"

const allowAll = { action: "*", effect: "allow", resource: "*" } as const
const denyOpenAI = { action: "provider.use", effect: "deny", resource: "openai" } as const

it.effect("the last statement that matches decides", () =>
  Effect.gen(function* () {
    const policy = yield* Policy.Service
    // With deny as the fallback, an allow can only come from a loaded statement.
    const judge = (resource: string) => policy.evaluate("provider.use", resource, "deny")
    assert.isFalse(policy.hasStatements())
    assert.strictEqual(yield* judge("anthropic"), "deny")
    yield* policy.load([allowAll, denyOpenAI])
    assert.deepStrictEqual([yield* judge("openai"), yield* judge("anthropic")], ["deny", "allow"])
    // `allowAll` now comes last and matches openai too, so the deny before it no longer counts.
    yield* policy.load([denyOpenAI, allowAll])
    assert.strictEqual(yield* judge("openai"), "allow")
  }).pipe(Effect.provide(LayerNode.compile(Policy.node))),
)
