import { assert, describe, it } from "@effect/vitest"
import { streamText, tool } from "ai"
import { Effect, type Scope } from "effect"
import { vi } from "vitest"
import { z } from "zod"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { asks, call, returned } from "../testing/answers.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"
import * as Provider from "./Provider.ts"
import { endpointOf, providerMachine } from "./testing/providerMachine.ts"

const files = LayerNode.compile(FSUtil.node)

const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => Effect.provide(test(), files))

const serve = (script: Parameters<typeof ScriptedModel.open>[0], options?: ScriptedModel.Options) =>
  Effect.acquireRelease(
    Effect.promise(() => ScriptedModel.open(script, options)),
    (server) => Effect.promise(server.close),
  )

live("x", () =>
  Effect.gen(function* () {
    const server = yield* serve(() => "Hello")
    const machine = yield* providerMachine({ config: endpointOf(server.baseURL) })
    const model = yield* machine.run(Provider.use.getModel("acme", "small"))
    const language = yield* machine.run(Provider.use.getLanguage(model))
    const text = yield* Effect.promise(async () => streamText({ model: language, prompt: "hi" }).text)
    assert.strictEqual(text, "Hello")
    console.log(machine.log, server.requests[0]?.headers, server.requests[0]?.body, model)
  }),
)
