import { Effect, Schema } from "effect"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import * as SessionTodo from "../../session/next/SessionTodo.ts"
import { Todo } from "../../session/TodoList.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "todowrite"

export const Output = Schema.Struct({ todos: Schema.Array(Todo) })

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const lists = yield* SessionTodo.Service
  return RunnerTool.make({
    description:
      "Create and maintain a structured task list for the current coding session. Use it to track progress during multi-step work and keep todo statuses current.",
    input: Schema.Struct({ todos: Schema.Array(Todo).annotate({ description: "The updated todo list" }) }),
    output: Output,
    toModelOutput: (_, { todos }: typeof Output.Type) => [{ type: "text", text: JSON.stringify(todos, null, 2) }],
    execute: Effect.fnUntraced(
      function* ({ todos }, context) {
        yield* access.ask(context, { action: name, resources: ["*"], save: ["*"] })
        yield* lists.update({ sessionID: context.sessionID, todos })
        return { todos }
      },
      (work) => ToolAccess.orFail(work, "Unable to update todos"),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/todowrite",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, SessionTodo.node],
})
