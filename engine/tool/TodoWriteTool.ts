import { Effect, Schema } from "effect"
import { text } from "../prompt/text.ts"
import * as SessionTodo from "../session/SessionTodo.ts"
import * as Tool from "./Tool.ts"

export const TodoWriteTool = Tool.define(
  "todowrite",
  Effect.gen(function* () {
    const lists = yield* SessionTodo.Service
    return Tool.info({
      description: text("tools/todowrite"),
      parameters: Schema.Struct({
        todos: Schema.Array(SessionTodo.Todo).annotate({ description: "The updated todo list" }),
      }),
      execute: Effect.fnUntraced(function* ({ todos }, { ask, sessionID }) {
        yield* ask({ permission: "todowrite", patterns: ["*"], always: ["*"], metadata: {} })
        yield* lists.update({ sessionID, todos })
        return {
          title: `${todos.filter(({ status }) => status !== "completed").length} todos`,
          output: JSON.stringify(todos, null, 2),
          metadata: { todos },
        }
      }),
    })
  }),
)
