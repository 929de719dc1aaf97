/**
 * A folder in which sessions are answered by a scripted model, with tools of the test's own:
 *
 *     layer(loopServices(), { excludeTestServices: true })("the loop", (it) => {
 *       it.effect("…", () =>
 *         Effect.gen(function* () {
 *           const { ask } = yield* openAgent([[asks("weather"), call("weather")], [returned("weather"), "Sunny"]])
 *           const answer = yield* ask("What about the weather?")
 */
import { Effect, Layer, References, Schema } from "effect"
import * as Agent from "../../agent/Agent.ts"
import { engineServices } from "../../app/testing/engineServices.ts"
import * as Database from "../../foundation/database/Database.ts"
import type * as Event from "../../foundation/event/Event.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Permission from "../../permission/Permission.ts"
import { openFolder, openRepository } from "../../project/testing/openFolder.ts"
import * as BackgroundJob from "../../session/BackgroundJob.ts"
import type { WithParts } from "../../session/record/Message.ts"
import type { Part, ToolPart } from "../../session/record/Part.ts"
import * as Session from "../../session/Session.ts"
import * as SessionStatus from "../../session/SessionStatus.ts"
import * as Storage from "../../session/storage/Storage.ts"
import type { Script } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import * as Tool from "../../tool/Tool.ts"
import * as ToolRegistry from "../../tool/ToolRegistry.ts"
import * as Truncate from "../../tool/Truncate.ts"
import * as Command from "../command/Command.ts"
import * as SessionPrompt from "../SessionPrompt.ts"
import * as SessionRevert from "../SessionRevert.ts"
import * as SessionSummary from "../SessionSummary.ts"

/** A tool that takes anything. */
export const toolOf = (id: string, execute: Tool.Info<Schema.Unknown>["execute"]) =>
  Tool.define(id, Effect.succeed(Tool.info({ description: `The tool ${id}`, parameters: Schema.Unknown, execute })))

export const saying = (output: string): Tool.Result => ({ title: "", output, metadata: {} })

const weather = toolOf("weather", () => Effect.succeed(saying("sunny")))

/** These and no others, in place of `ToolRegistry.node`. */
export const registryOf = (tools: ReadonlyArray<Tool.Definition>) =>
  LayerNode.make({
    service: ToolRegistry.Service,
    layer: Layer.effect(
      ToolRegistry.Service,
      Effect.gen(function* () {
        const built = yield* Effect.forEach(tools, (tool) => Effect.flatMap(tool, Tool.init))
        const named = (name: string) => built.find(({ id }) => id === name)!
        return {
          all: () => Effect.succeed(built),
          ids: () => Effect.succeed(built.map(({ id }) => id)),
          tools: () => Effect.succeed(built),
          named: () => Effect.succeed({ task: named("task"), read: named("read") }),
          describeTask: () => Effect.succeed(""),
          describeRivuZidi: () => Effect.undefined,
        }
      }),
    ),
    deps: [Agent.node, Truncate.node],
  })

/** In place of a database in memory. */
export const storedIn = (file: string) => [Database.node, Database.layerFromPath(file)] as const

/** With the engine's own tools. */
export const engineLoop = (replacements: ReadonlyArray<LayerNode.Replacement> = []) =>
  Layer.provideMerge(
    engineServices(
      [
        SessionPrompt.node,
        Command.node,
        SessionRevert.node,
        SessionSummary.node,
        Session.node,
        SessionStatus.node,
        BackgroundJob.node,
        Storage.node,
        Permission.node,
        EventV2Bridge.node,
      ],
      replacements,
    ),
    Layer.succeed(References.MinimumLogLevel, "None"),
  )

export const loopServices = (
  tools: ReadonlyArray<Tool.Definition> = [weather],
  replacements: ReadonlyArray<LayerNode.Replacement> = [],
) => engineLoop([[ToolRegistry.node, registryOf(tools)], ...replacements])

export interface Settings {
  /** Whose model answers, and through which client package. */
  readonly provider?: { readonly id: string; readonly npm: string }
  /** What the configuration says of the model. */
  readonly model?: object
  readonly config?: object
  readonly server?: ScriptedModel.Options
  /** The folder lies under version control. */
  readonly isRepository?: boolean
}

const acme = { id: "acme", npm: "@ai-sdk/openai-compatible" }

const configFor = (baseURL: string, { model, config, provider: { id, npm } = acme }: Settings) => ({
  model: `${id}/small`,
  provider: {
    [id]: {
      npm,
      options: { baseURL, apiKey: "key" },
      models: { small: { tool_call: true, limit: { context: 100_000, output: 8000 }, ...model } },
    },
  },
  ...config,
})

/** Everything ends with the test. */
export const openAgent = Effect.fnUntraced(function* (script: Script, settings: Settings = {}) {
  const model = yield* Effect.acquireRelease(
    Effect.promise(() => ScriptedModel.open(script, settings.server)),
    (server) => Effect.promise(() => server.close()),
  )
  const open = settings.isRepository ? openRepository : openFolder
  const folder = yield* open({ "tessaret.json": JSON.stringify(configFor(model.baseURL, settings)) })
  const { id: sessionID } = yield* folder.inside(Session.use.create({ title: "Test" }))
  const events: Array<Event.Envelope> = []
  const stop = yield* EventV2Bridge.use.listen((event) =>
    Effect.sync(() => event.data.sessionID === sessionID && events.push(event)),
  )
  yield* Effect.addFinalizer(() => stop)
  return {
    model,
    folder,
    sessionID,
    ask: (text: string, more: Partial<SessionPrompt.PromptInput> = {}) =>
      folder.inside(SessionPrompt.use.prompt({ sessionID, parts: [{ type: "text", text }], ...more })),
    cancel: folder.inside(SessionPrompt.use.cancel(sessionID)),
    messages: folder.inside(Effect.orDie(Session.use.messages({ sessionID }))),
    /** What happened in the session: all, or one kind of event. */
    heard: (type?: string) => events.filter((event) => type === undefined || event.type === type),
  }
})

export const textOf = ({ parts }: WithParts) =>
  parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("")

export const kindsOf = ({ parts }: WithParts): ReadonlyArray<Part["type"]> => parts.map(({ type }) => type)

export const toolsOf = ({ parts }: WithParts): ReadonlyArray<ToolPart> => parts.filter((part) => part.type === "tool")
