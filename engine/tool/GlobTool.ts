import { join, relative } from "node:path"
import { Effect, Schema } from "effect"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import { pathNamed } from "../foundation/pathNamed.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { text } from "../prompt/text.ts"
import * as Tool from "./Tool.ts"

const limit = 100

export const listFiles = (files: ReadonlyArray<string>, truncated: boolean) => {
  if (files.length === 0) return "No files found"
  const note = `(Results are truncated: showing first ${files.length} results. Consider using a more specific path or pattern.)`
  return [...files, ...(truncated ? ["", note] : [])].join("\n")
}

export const GlobTool = Tool.define(
  "glob",
  Effect.gen(function* () {
    const ripgrep = yield* Ripgrep.Service
    const { isDir } = yield* FSUtil.Service
    return Tool.info({
      description: text("tools/glob"),
      parameters: Schema.Struct({
        pattern: Schema.String.annotate({ description: "The glob pattern to match files against" }),
        path: Schema.optional(
          Schema.String.annotate({
            description:
              'The directory to search in. If not specified, the current working directory will be used. IMPORTANT: Omit this field to use the default directory. DO NOT enter "undefined" or "null" - simply omit it for the default behavior. Must be a valid directory path if provided.',
          }),
        ),
      }),
      execute: Effect.fnUntraced(function* ({ pattern, path }, context) {
        yield* context.ask({ permission: "glob", patterns: [pattern], always: ["*"], metadata: { pattern, path } })
        const { directory, worktree } = yield* InstanceState.context
        const cwd = pathNamed(directory, path ?? ".")
        if (!(yield* isDir(cwd))) return yield* Effect.die(new Error(`glob path must be a directory: ${cwd}`))
        yield* Tool.assertExternalDirectory(context, cwd, { kind: "directory" })

        const found = yield* ripgrep.glob({ cwd, pattern, limit, signal: context.abort })
        const truncated = found.length === limit
        return {
          title: relative(worktree, cwd),
          output: listFiles(
            found.map((entry) => join(cwd, entry.path)),
            truncated,
          ),
          metadata: { count: found.length, truncated },
        }
      }),
    })
  }),
)
