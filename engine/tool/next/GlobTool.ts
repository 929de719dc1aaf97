import { join, relative } from "node:path"
import { Effect, Schema } from "effect"
import { Entry } from "../../file/FileSystemMatch.ts"
import * as Ripgrep from "../../file/ripgrep/Ripgrep.ts"
import * as Location from "../../foundation/event/Location.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { pathNamed } from "../../foundation/pathNamed.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import { listFiles } from "../GlobTool.ts"
import * as RunnerTool from "./RunnerTool.ts"
import { MAX_RESULTS } from "./searchLimit.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "glob"

export const Input = Schema.Struct({
  pattern: Schema.String.annotate({ description: "Glob pattern to match files against" }),
  path: optionalOmitted(
    Schema.String.annotate({ description: "Relative directory to search. Defaults to the active Location." }),
  ),
  limit: optionalOmitted(PositiveInt.annotate({ description: "Maximum results to return" })),
})

export const Output = Schema.Array(Entry)

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const ripgrep = yield* Ripgrep.Service
  const { directory } = yield* Location.Service
  return RunnerTool.make({
    description:
      "Find files by glob pattern within the active Location. Returns concise relative file resources. Use a relative path to narrow the search and limit to bound the number of results.",
    input: Input,
    output: Output,
    toModelOutput: (_, found: typeof Output.Type) => {
      const files = found.map(({ path }) => join(directory, path))
      return [{ type: "text", text: listFiles(files, found.length === MAX_RESULTS) }]
    },
    execute: Effect.fnUntraced(
      function* ({ pattern, path, limit = MAX_RESULTS }, context) {
        const metadata = { root: path ?? ".", path, limit }
        yield* access.ask(context, { action: name, resources: [pattern], save: ["*"], metadata })
        const { canonical: cwd } = yield* access.locate(context, path ?? ".")
        const found = yield* ripgrep.glob({ cwd, pattern, limit: Math.min(limit, MAX_RESULTS) })
        const searched = pathNamed(directory, path ?? ".")
        return found.map((entry) => ({ ...entry, path: relative(directory, join(searched, entry.path)) }))
      },
      (work, { pattern }) => ToolAccess.orFail(work, `Unable to find files matching ${pattern}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/glob",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, Ripgrep.node, Location.node],
})
