/**
 * Calls tools as the runner does, in a folder of their own:
 *
 *     const { call, asked } = yield* runnerCalls([WriteTool.node], { "a.txt": "text" })
 *     const { result } = yield* call("write", { path: "a.txt", content: "" })
 */
import { Effect, Layer } from "effect"
import * as Permissions from "../../../agent/next/Permissions.ts"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import * as Database from "../../../foundation/database/Database.ts"
import * as DurableEvents from "../../../foundation/event/DurableEvents.ts"
import { AgentID } from "../../../foundation/identifier/AgentID.ts"
import { SessionID } from "../../../foundation/identifier/SessionID.ts"
import * as LayerNode from "../../../foundation/service/LayerNode.ts"
import type { AssertInput } from "../../../permission/next/PermissionV2.ts"
import { openFolder } from "../../../project/testing/openFolder.ts"
import * as SessionMessage from "../../../session/next/SessionMessage.ts"
import * as ToolRegistry from "../ToolRegistry.ts"

interface Options {
  /** What the user says. Everything is allowed by default. */
  readonly answer?: (input: AssertInput) => ReturnType<Permissions.Interface["assert"]>
  readonly canRead?: (resource: string) => boolean
  readonly configuration?: ConfigV2.Info
  readonly replacements?: ReadonlyArray<LayerNode.Replacement>
}

export const runnerCalls = Effect.fnUntraced(function* (
  tools: ReadonlyArray<LayerNode.Any>,
  contents: Parameters<typeof openFolder>[0] = {},
  { answer = () => Effect.void, canRead = () => true, configuration = {}, replacements = [] }: Options = {},
) {
  const folder = yield* openFolder(contents)
  const asked: Array<AssertInput> = []
  const permissions = Layer.mock(Permissions.Service, {
    assert: (input) => Effect.suspend(() => (asked.push(input), answer(input))),
    allows: () => Effect.succeed(canRead),
  })
  const config = Layer.mock(ConfigV2.Service, {
    entries: () => Effect.succeed([{ type: "document", info: configuration }]),
  })
  const services = yield* Layer.build(
    LayerNode.compile(LayerNode.group([ToolRegistry.node, ...tools]), [
      folder.location,
      [Permissions.node, permissions],
      [ConfigV2.node, config],
      [Database.node, Database.layerFromPath(":memory:")],
      [DurableEvents.node, DurableEvents.layerOf()],
      ...replacements,
    ]) as Layer.Layer<ToolRegistry.Service>,
  )
  const caller = {
    sessionID: SessionID.descending(),
    agent: AgentID.make("build"),
    assistantMessageID: SessionMessage.ID.create(),
  }
  const call = Effect.fnUntraced(function* (name: string, input: object) {
    const { settle } = yield* ToolRegistry.use.materialize()
    return yield* settle({ ...caller, call: { id: "call", name, input } })
  }, Effect.provide(services))
  /** What was asked for, in short. */
  const wishes = () => asked.map(({ action, resources }) => [action, ...resources])
  return { ...folder, services, caller, call, asked, wishes }
})
