import { basename, dirname, join, resolve } from "node:path"
import { Effect, Schema } from "effect"
import type { Match } from "../file/FileSystemMatch.ts"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { text } from "../prompt/text.ts"
import * as Tool from "./Tool.ts"

const limit = 100

/** The matches of each file below its path. */
const toModelOutput = (matches: ReadonlyArray<Match>, directory: string, truncated: boolean) => {
  if (matches.length === 0) return "No files found"
  const lines = matches.flatMap(({ entry, line, text }, index) => {
    const isNext = entry.path !== matches[index - 1]?.entry.path
    const heading = isNext ? [...(index > 0 ? [""] : []), `${join(directory, entry.path)}:`] : []
    return [...heading, `  Line ${line}: ${text.replace(/\r?\n$/, "")}`]
  })
  const note = ["", "(Results truncated. Consider using a more specific path or pattern.)"]
  return [
    `Found ${matches.length} matches${truncated ? " (more matches available)" : ""}`,
    ...lines,
    ...(truncated ? note : []),
  ].join("\n")
}

export const GrepTool = Tool.define(
  "grep",
  Effect.gen(function* () {
    const ripgrep = yield* Ripgrep.Service
    const files = yield* FSUtil.Service

    /** Where to search, and in which file if only one is meant. A path that is missing means the folder around it. */
    const placeOf = Effect.fnUntraced(function* (path: string) {
      const target = yield* files.resolve(path)
      if (yield* files.isDir(target)) return { cwd: target }
      return { cwd: dirname(target), ...((yield* files.isFile(target)) && { file: basename(target) }) }
    })

    return Tool.info({
      description: text("tools/grep"),
      parameters: Schema.Struct({
        pattern: Schema.String.annotate({ description: "The regex pattern to search for in file contents" }),
        path: Schema.optional(
          Schema.String.annotate({
            description: "The directory to search in. Defaults to the current working directory.",
          }),
        ),
        include: Schema.optional(
          Schema.String.annotate({ description: 'File pattern to include in the search (e.g. "*.js", "*.{ts,tsx}")' }),
        ),
      }),
      execute: Effect.fnUntraced(function* ({ pattern, path, include }, context) {
        if (pattern === "") return yield* Effect.die(new Error("pattern is required"))
        const metadata = { pattern, path, include }
        yield* context.ask({ permission: "grep", patterns: [pattern], always: ["*"], metadata })
        const requested = resolve(yield* InstanceState.directory, path ?? ".")
        const isDirectory = yield* files.isDir(requested)
        yield* Tool.assertExternalDirectory(context, requested, { kind: isDirectory ? "directory" : "file" })

        const place = yield* placeOf(requested)
        const matches = yield* ripgrep.grep({ ...place, pattern, include, limit, signal: context.abort })
        const truncated = matches.length === limit
        return {
          title: pattern,
          output: toModelOutput(matches, isDirectory ? requested : dirname(requested), truncated),
          metadata: { matches: matches.length, truncated },
        }
      }),
    })
  }),
)
