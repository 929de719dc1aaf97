/**
 * Keeps what a model sees of a tool's output within a budget of lines and bytes. What is longer goes whole into a file that
 * the model can search.
 */
import { join } from "node:path"
import { Cause, Context, Effect, Layer, Option, Schedule } from "effect"
import type * as Agent from "../agent/Agent.ts"
import { toolOutputDirectory } from "../agent/toolOutput.ts"
import * as Config from "../config/Config.ts"
import { errorWithCauses } from "../foundation/error/errorFormat.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Identifier from "../foundation/identifier/Identifier.ts"
import { ToolID } from "../foundation/identifier/ToolID.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { evaluate } from "../permission/PermissionRule.ts"
import { type Direction, preview } from "./preview.ts"

export { toolOutputDirectory as DIR, toolOutputFiles as GLOB } from "../agent/toolOutput.ts"

export const MAX_LINES = 2000
export const MAX_BYTES = 50 * 1024

export interface Limits {
  readonly maxLines: number
  readonly maxBytes: number
}

export interface Options extends Partial<Limits> {
  /** Which end of the text stays. */
  readonly direction?: Direction
}

export type Truncated =
  | { readonly content: string; readonly truncated: false }
  | { readonly content: string; readonly truncated: true; readonly outputPath: string }

export interface Interface {
  readonly output: (text: string, options?: Options, agent?: Agent.Info) => Effect.Effect<Truncated>
  /** Puts the text into a file of its own, for tools that cut their output themselves. */
  readonly write: (text: string) => Effect.Effect<string>
  readonly limits: () => Effect.Effect<Limits>
  readonly cleanup: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Truncate") {}

/** Whether the agent can leave a long file to a subagent. */
export const hasTaskTool = (agent?: Pick<Agent.Info, "permission">): boolean =>
  !!agent?.permission.length && evaluate("task", "*", agent.permission).action !== "deny"

const hint = (path: string, agent: Agent.Info | undefined) =>
  [
    `The tool call succeeded but the output was truncated. Full output saved to: ${path}`,
    hasTaskTool(agent)
      ? "Use the Task tool to have explore agent process this file with Grep and Read (with offset/limit). Do NOT read the full file yourself - delegate to save context."
      : "Use Grep to search the full content or Read with offset/limit to view specific sections.",
  ].join("\n")

const day = 24 * 60 * 60 * 1000
const retention = 7 * day

/** The time in a name begins anew every 2^36 milliseconds. A clock that was set back makes a file a little younger than now. */
const ageOf = (name: string, now = Date.now()) => {
  const period = 2 ** 36
  return ((((now + day - Identifier.timestamp(name)) % period) + period) % period) - day
}

const isOutdated = (name: string) => /^tool_[0-9a-f]{12}/.test(name) && ageOf(name) > retention

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const files = yield* FSUtil.Service
    const config = yield* Effect.serviceOption(Config.Service)

    const configured = Option.match(config, {
      onNone: () => Effect.undefined,
      onSome: ({ get }) =>
        Effect.catchDefect(
          Effect.map(get(), ({ tool_output }) => tool_output),
          () => Effect.undefined,
        ),
    })

    const limits = Effect.fn("Truncate.limits")(function* () {
      const { max_lines = MAX_LINES, max_bytes = MAX_BYTES } = (yield* configured) ?? {}
      return { maxLines: max_lines, maxBytes: max_bytes }
    })

    const write = Effect.fn("Truncate.write")(function* (text: string) {
      const path = join(toolOutputDirectory, ToolID.ascending())
      yield* files.writeWithDirs(path, text)
      return path
    }, Effect.orDie)

    const cleanup = Effect.fn("Truncate.cleanup")(function* () {
      const names = yield* Effect.orElseSucceed(files.readDirectory(toolOutputDirectory), () => [])
      yield* Effect.forEach(
        names.filter(isOutdated),
        (name) => Effect.ignore(files.remove(join(toolOutputDirectory, name))),
        { discard: true },
      )
    })

    yield* cleanup().pipe(
      Effect.catchCause((cause) =>
        Effect.logError("truncation cleanup failed", { error: errorWithCauses(Cause.squash(cause)) }),
      ),
      Effect.repeat(Schedule.spaced("1 hour")),
      Effect.delay("1 minute"),
      Effect.forkScoped,
    )

    return Service.of({
      output: Effect.fn("Truncate.output")(function* (text, { direction = "head", ...own } = {}, agent) {
        const shown = preview(text, { ...(yield* limits()), ...own }, direction)
        if (!shown) return { content: text, truncated: false }
        const outputPath = yield* write(text)
        const marker = `...${shown.removed} truncated...\n\n${hint(outputPath, agent)}`
        const pieces = direction === "head" ? [shown.text, marker] : [marker, shown.text]
        return { content: pieces.join("\n\n"), truncated: true, outputPath }
      }),
      write,
      limits,
      cleanup,
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Config.node] })

export const use = serviceUse(Service)
