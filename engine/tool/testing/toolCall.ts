/**
 * Calls tools as the loop does:
 *
 *     layer(toolServices([FSUtil.node]))("the read tool", (it) => {
 *       it.effect("shows a file", () =>
 *         Effect.gen(function* () {
 *           const { context, asked } = toolCall()
 *           const { output } = yield* run(ReadTool, { filePath }, context)
 */
import { Effect, Layer } from "effect"
import * as Agent from "../../agent/Agent.ts"
import { engineServices } from "../../app/testing/engineServices.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import type * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Tool from "../Tool.ts"
import * as Truncate from "../Truncate.ts"

export const agentOf = (name: string, changes: Partial<Agent.Info> = {}): Agent.Info => ({
  name,
  mode: "primary",
  permission: [{ permission: "*", pattern: "*", action: "allow" }],
  options: {},
  ...changes,
})

type Agents = readonly [Agent.Info, ...ReadonlyArray<Agent.Info>]

/** The first is the default one. */
export const agentsOf = (agents: Agents = [agentOf("build")]) =>
  Layer.succeed(Agent.Service, {
    get: (name) => Effect.succeed(agents.find((agent) => agent.name === name)),
    list: () => Effect.succeed(agents),
    defaultInfo: () => Effect.succeed(agents[0]),
    defaultAgent: () => Effect.succeed(agents[0].name),
    generate: () => Effect.die("no model writes agents here"),
  })

/** What every tool needs, and the services of these nodes, as the application builds them. */
export const toolServices = <const Nodes extends ReadonlyArray<LayerNode.Any>>(
  nodes: Nodes,
  agents?: Agents,
  ...replacements: ReadonlyArray<LayerNode.Replacement>
) => engineServices([Agent.node, Truncate.node, ...nodes], [[Agent.node, agentsOf(agents)], ...replacements])

/** The context of a call by the agent "build", and what the tool asked and told there. Everything is allowed. */
export const toolCall = (changes: Partial<Tool.Context> = {}) => {
  const asked: Array<Tool.PermissionRequest> = []
  const told: Array<Tool.Progress> = []
  const context: Tool.Context = {
    sessionID: SessionID.descending(),
    messageID: MessageID.ascending(),
    callID: "call",
    abort: new AbortController().signal,
    agent: "build",
    messages: [],
    metadata: (progress) => Effect.sync(() => void told.push(progress)),
    ask: (request) => Effect.sync(() => void asked.push(request)),
    ...changes,
  }
  return { context, asked, told }
}

/** What goes wrong is a defect. */
export const run = <R>(tool: Tool.Definition<R>, args: unknown, context: Tool.Context) =>
  Effect.gen(function* () {
    const { execute } = yield* Tool.init(yield* tool)
    return yield* execute(args, context)
  })
