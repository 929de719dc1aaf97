import { Effect, Schema } from "effect"
import * as FileMutation from "../../file/FileMutation.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "write"

export const Input = Schema.Struct({
  path: Schema.String.annotate({
    description:
      "File to write. Relative paths resolve within the active Location. Absolute paths inside it are accepted; external absolute paths require external_directory approval.",
  }),
  content: Schema.String.annotate({ description: "Content to write to the file" }),
})

export const Output = Schema.Struct({
  operation: Schema.Literal("write"),
  target: Schema.String,
  resource: Schema.String,
  existed: Schema.Boolean,
})

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const mutation = yield* FileMutation.Service
  const tool = RunnerTool.make({
    description:
      "Write content to one file. Relative paths resolve within the active Location, absolute paths inside it are accepted, and explicit external absolute paths require external_directory approval before edit approval.",
    input: Input,
    output: Output,
    toModelOutput: (_, { existed, resource }: typeof Output.Type) => [
      { type: "text", text: `${existed ? "Wrote" : "Created"} file successfully: ${resource}` },
    ],
    execute: Effect.fnUntraced(
      function* ({ path, content }, context) {
        const target = yield* access.locate(context, path)
        yield* access.ask(context, { action: "edit", resources: [target.resource], save: ["*"] })
        return { ...(yield* mutation.writeTextPreservingBom({ target, content })), operation: "write" as const }
      },
      (work, { path }) => ToolAccess.orFail(work, `Unable to write ${path}`),
    ),
  })
  return RunnerTool.withPermission(tool, "edit")
})

export const node = makeLocationNode({
  name: "tool/write",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, FileMutation.node],
})
