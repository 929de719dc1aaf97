import { Effect, Predicate } from "effect"
import type * as Agent from "../../agent/Agent.ts"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import { runPlugin } from "../../plugin/pluginCode.ts"
import type { PluginTool } from "../../plugin/PluginHooks.ts"
import type * as Tool from "../Tool.ts"
import { inToolSpan } from "../inToolSpan.ts"
import type * as Truncate from "../Truncate.ts"
import { pluginSchema } from "./pluginSchema.ts"

export const isPluginTool = (value: unknown): value is PluginTool =>
  Predicate.isObject(value) && "args" in value && "description" in value && "execute" in value

const textOf = (value: unknown): string => {
  if (value === undefined || value === null) return ""
  return typeof value === "string" ? value : JSON.stringify(value)
}

const isResult = (answer: unknown): answer is Partial<Tool.Result> =>
  Predicate.isObject(answer) && ("output" in answer || "attachments" in answer)

/** A plugin gives a result in which anything may be missing, or just what the model shall know. */
const resultOf = (answer: unknown): Tool.Result => {
  const { title, metadata, output, attachments } = isResult(answer) ? answer : { output: answer }
  return {
    title: title ?? "",
    metadata: metadata ?? {},
    output: textOf(output),
    ...(attachments && { attachments }),
  }
}

/** What plugins know of a call. They wait for promises. */
const contextFor = Effect.fnUntraced(function* (context: Tool.Context) {
  const { promise } = yield* ContextBridge.make()
  const { directory, worktree } = yield* InstanceState.context
  return {
    ...context,
    directory,
    worktree,
    ask: (request: Tool.PermissionRequest) => promise(context.ask(request)),
    metadata: (progress: Tool.Progress) => promise(context.metadata(progress)),
  }
})

/** Makes a tool of what a plugin, or a file of the user's own, offers as one. It gets the arguments as the model wrote them. */
export const fromPlugin = (
  id: string,
  { args, description, execute }: PluginTool,
  truncate: Truncate.Interface,
  agents: Agent.Interface,
): Tool.Def => ({
  id,
  // Plugins in plain JavaScript leave out what seems to say nothing.
  description: description ?? id,
  ...pluginSchema(args ?? {}),
  execute: (given, context) =>
    Effect.gen(function* () {
      const forPlugin = yield* contextFor(context)
      const result = resultOf(
        yield* ContextBridge.fromPromise(async () => runPlugin(id, () => execute(given, forPlugin))),
      )
      const { content, ...truncation } = yield* truncate.output(result.output, {}, yield* agents.get(context.agent))
      return { ...result, output: content, metadata: { ...result.metadata, ...truncation } }
    }).pipe(Effect.orDie, inToolSpan(id, context)),
})
