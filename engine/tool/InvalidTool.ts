import { Effect, Schema } from "effect"
import * as Tool from "./Tool.ts"

/** Where calls end that nobody understands. It is never offered; a model only reads why its call failed. */
export const InvalidTool = Tool.define(
  "invalid",
  Effect.succeed(
    Tool.info({
      description: "Do not use",
      parameters: Schema.Struct({ tool: Schema.String, error: Schema.String }),
      execute: ({ error }) =>
        Effect.succeed({
          title: "Invalid Tool",
          output: `The arguments provided to the tool are invalid: ${error}`,
          metadata: {},
        }),
    }),
  ),
)
