/**
 * Keeps what a model sees of a tool's output within a budget. What is longer goes whole into a file, beside those of
 * `Truncate`, which clears them all away in time.
 */
import { Context, Effect, Layer, Schema } from "effect"
import { join } from "node:path"
import { toolOutputDirectory } from "../../agent/toolOutput.ts"
import * as ConfigV2 from "../../config/next/ConfigV2.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import { ToolID } from "../../foundation/identifier/ToolID.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { ToolOutput } from "../../llm/ToolOutput.ts"
import { MAX_BYTES, MAX_LINES } from "../Truncate.ts"
import { boundedText, type Budget, fits } from "./boundedText.ts"

export class StorageError extends Schema.TaggedError<StorageError>()("ToolOutputStore.StorageError", {
  operation: Schema.Literals(["encode", "write"]),
  cause: Schema.Defect(),
}) {
  override get message() {
    const reason = errorMessage(this.cause)
    return `Failed to ${this.operation} tool output${reason && `: ${reason}`}`
  }
}

export interface BoundInput {
  readonly sessionID: SessionID
  readonly toolCallID: string
  readonly output: ToolOutput
}

export interface Bound {
  readonly output: ToolOutput
  readonly outputPaths: ReadonlyArray<string>
}

export interface Interface {
  readonly limits: () => Effect.Effect<Budget>
  readonly bound: (input: BoundInput) => Effect.Effect<Bound, StorageError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/ToolOutputStore") {}

const asJson = (value: unknown) =>
  Effect.try({
    try: () => JSON.stringify(value, null, 2) ?? String(value),
    catch: (cause) => new StorageError({ operation: "encode", cause }),
  })

/** What counts: the texts, or the record when there is nothing else to show. */
const shownText = ({ structured, content }: ToolOutput) =>
  content.length === 0
    ? asJson(structured)
    : Effect.succeed(content.map((part) => (part.type === "text" ? part.text : "")).join(""))

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* ConfigV2.Service
    const files = yield* FSUtil.Service

    const limits = Effect.fn("ToolOutputStore.limits")(function* () {
      const sections = (yield* config.entries()).map(
        (entry) => (entry.type === "document" && entry.info.tool_output) || {},
      )
      const { max_lines = MAX_LINES, max_bytes = MAX_BYTES } = Object.assign({}, ...sections)
      return { maxLines: max_lines, maxBytes: max_bytes } satisfies Budget
    })

    const write = Effect.fnUntraced(function* (text: string) {
      const path = join(toolOutputDirectory, ToolID.ascending())
      yield* Effect.mapError(
        files.writeWithDirs(path, text),
        (cause) => new StorageError({ operation: "write", cause }),
      )
      return path
    })

    return Service.of({
      limits,
      bound: Effect.fn("ToolOutputStore.bound")(function* ({ output }) {
        const budget = yield* limits()
        const text = yield* shownText(output)
        if (fits(text, budget)) return { output, outputPaths: [] }
        const path = yield* write(text)
        const marker = `... output truncated; full content saved to ${path} ...`
        const preview = { type: "text", text: boundedText(text, marker, budget) } as const
        const kept = output.content.filter(({ type }) => type === "file")
        return { output: ToolOutput.make(output.structured, [preview, ...kept]), outputPaths: [path] }
      }),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [ConfigV2.node, FSUtil.node] })

export const use = serviceUse(Service)
