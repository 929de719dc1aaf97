import { basename, dirname, join, posix, relative } from "node:path"
import { Effect, Schema } from "effect"
import * as Permissions from "../../agent/next/Permissions.ts"
import { Match } from "../../file/FileSystemMatch.ts"
import type { Target } from "../../file/LocationMutation.ts"
import * as Ripgrep from "../../file/ripgrep/Ripgrep.ts"
import * as Location from "../../foundation/event/Location.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { pathNamed } from "../../foundation/pathNamed.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import { listMatches } from "../GrepTool.ts"
import * as RunnerTool from "./RunnerTool.ts"
import { MAX_RESULTS } from "./searchLimit.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "grep"

export const Input = Schema.Struct({
  pattern: Schema.String.annotate({ description: "Regex pattern to search for in file contents" }),
  path: optionalOmitted(
    Schema.String.annotate({ description: "Relative directory to search. Defaults to the active Location." }),
  ),
  include: optionalOmitted(
    Schema.String.annotate({ description: 'File glob to include in the search (e.g. "*.js", "*.{ts,tsx}")' }),
  ),
  limit: optionalOmitted(PositiveInt.annotate({ description: "Maximum matches to return" })),
})

export const Output = Schema.Array(Match)

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const files = yield* FSUtil.Service
  const permissions = yield* Permissions.Service
  const ripgrep = yield* Ripgrep.Service
  const { directory } = yield* Location.Service

  /** Where to search, and in which file if only one is meant. A path that is missing means the folder around it. */
  const placeOf = Effect.fnUntraced(function* ({ canonical, resource }: Target, searched: string) {
    if (yield* files.isDir(canonical)) return { cwd: canonical, resource, searched }
    const around = { cwd: dirname(canonical), resource: posix.dirname(resource), searched: dirname(searched) }
    return (yield* files.isFile(canonical)) ? { ...around, file: basename(canonical) } : around
  })

  return RunnerTool.make({
    description:
      "Search file contents by regular expression within the active Location or an absolute managed tool-output file. Use path to narrow the search, include to filter files by glob, and limit to bound the number of matches. Returns concise file resources, line numbers and bounded line previews. Files that may not be read without asking are left out.",
    input: Input,
    output: Output,
    toModelOutput: (_, matches: typeof Output.Type) => [
      { type: "text", text: listMatches(matches, directory, matches.length === MAX_RESULTS).join("\n") },
    ],
    execute: Effect.fnUntraced(
      function* ({ pattern, path, include, limit = MAX_RESULTS }, context) {
        const metadata = { root: ".", path, include, limit }
        yield* access.ask(context, { action: name, resources: [pattern], save: ["*"], metadata })
        const target = yield* access.locate(context, path ?? ".")
        const named = pathNamed(directory, path ?? ".")
        const { resource, searched, ...place } = yield* placeOf(target, named)
        const canRead = yield* permissions.allows({ ...context, action: "read" })
        const matches = yield* ripgrep.grep({
          ...place,
          pattern,
          include,
          limit: Math.min(limit, MAX_RESULTS),
          accepts: (found) => canRead(posix.join(resource, found)),
        })
        /** The file may be meant by a link, which has another name. */
        const pathOf = (found: string) => relative(directory, "file" in place ? named : join(searched, found))
        return matches.map(({ entry, ...match }) => ({ ...match, entry: { ...entry, path: pathOf(entry.path) } }))
      },
      (work, { pattern }) => ToolAccess.orFail(work, `Unable to grep for ${pattern}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/grep",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, Permissions.node, Ripgrep.node, FSUtil.node, Location.node],
})
