/*
 * Answers the file routes from ripgrep, from the file system of the request's location and from
 * direct reads of the disk. The services are taken once when the group is built, while the
 * directory is looked up anew for each request that needs one. Searching and listing pass through
 * a check that the directory can still be used; reading content turns its failures into a bad
 * request by itself. Results are then reshaped into what the API schemas declare.
 */
import { Clock, Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { join, relative, resolve, sep } from "node:path"
import * as FileSystem from "../../../file/FileSystem.ts"
import * as Ripgrep from "../../../file/ripgrep/Ripgrep.ts"
import { AbsolutePath } from "../../../foundation/database/storedPath.ts"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import { projectRoot } from "../../../foundation/instance/projectRoot.ts"
import * as LocationServiceMap from "../../../project/LocationServiceMap.ts"
import { badRequest } from "../../answer/schemaErrors.ts"
import { obstacleIn } from "../../instance/obstacleIn.ts"
import { InstanceApi } from "../InstanceApi.ts"
import { ignoreRules } from "./ignoreRules.ts"

/**
 * Clients cannot change the number of text matches, but the number of found files is just a
 * default for a missing `limit`.
 */
const matchLimit = 10
const fileLimit = 10

/**
 * Without `fatal`, malformed bytes would become replacement characters and a binary file would
 * pass for text.
 */
const utf8 = new TextDecoder("utf-8", { fatal: true })

/** Nothing for bytes that are no text. */
const textOf = (content: Uint8Array): string | undefined => {
  // A zero byte is valid UTF-8 and would decode without an error, so it has to be looked for
  // first.
  if (content.includes(0)) return undefined
  try {
    // The trimming means that clients don't get the exact file: `a\n` arrives as `a`. An empty
    // file gives an empty string, which still counts as text.
    return utf8.decode(content).trim()
  } catch {
    return undefined
  }
}

const matchOf = ({ entry, text, line, offset, submatches }: FileSystem.Match) => ({
  path: { text: entry.path },
  lines: { text },
  line_number: line,
  absolute_offset: offset,
  submatches: submatches.map(({ text, start, end }) => ({ match: { text }, start, end })),
})

/** Clients may still show a directory that is gone. */
const unlessGone = Effect.fnUntraced(function* <A, E, R>(work: Effect.Effect<A, E, R>) {
  // The check comes before the work is run; an effect that is not yielded does nothing, so a
  // directory with an obstacle costs no search.
  const obstacle = obstacleIn(yield* InstanceState.directory)
  return obstacle ? badRequest(obstacle.message, "Query") : yield* work
})

const withoutSlash = (path: string) => path.replace(/[\\/]$/, "")

export const fileHandlers = HttpApiBuilder.group(
  InstanceApi,
  "file",
  Effect.fnUntraced(function* (handlers) {
    const files = yield* FSUtil.Service
    const locations = yield* LocationServiceMap.Service
    const ripgrep = yield* Ripgrep.Service

    /** The files of the request's directory. */
    const inLocation = <A, E>(work: (fileSystem: FileSystem.Interface) => Effect.Effect<A, E>) =>
      Effect.flatMap(InstanceState.directory, (directory) =>
        Effect.provide(
          FileSystem.Service.use(work),
          locations.get({ directory: AbsolutePath.make(directory) }, FileSystem.node),
        ),
      )

    // A file that can't be read counts as one without rules. The last matching rule wins, so
    // `.ignore`, passed second, can overrule `.gitignore`. Rules in folders below the given one
    // are not read.
    const ignoredIn = Effect.fnUntraced(function* (worktree: string) {
      const read = (name: string) => Effect.orElseSucceed(files.readFileString(join(worktree, name)), () => "")
      return ignoreRules(yield* read(".gitignore"), yield* read(".ignore"))
    })

    return handlers.handleAll({
      findText: Effect.fn("FileHttpApi.findText")(function* ({ query: { pattern } }) {
        const cwd = yield* InstanceState.directory
        // The route declares no error of its own, so a failing search becomes a defect.
        const matches = yield* Effect.orDie(ripgrep.grep({ cwd, pattern, limit: matchLimit }))
        return matches.map(matchOf)
      }, unlessGone),
      findFile: Effect.fn("FileHttpApi.findFile")(function* ({ query: { query, dirs, type, limit = fileLimit } }) {
        const start = yield* Clock.currentTimeMillis
        // An explicit `type` wins over `dirs`. With `dirs=false` alone only files are found; with
        // `dirs=true` or neither, the kind stays open.
        const kind = type ?? (dirs === "false" ? "file" : undefined)
        const found = yield* inLocation((fileSystem) => fileSystem.find({ query, type: kind, limit }))
        const facts = { query, type: kind, directory: yield* InstanceState.directory, limit, results: found.length }
        yield* Effect.logInfo("find file", { ...facts, duration: (yield* Clock.currentTimeMillis) - start })
        return found.map(({ path }) => path)
      }, unlessGone),
      // This generation of routes knows neither; clients ask all the same.
      findSymbol: Effect.fn("FileHttpApi.findSymbol")(() => Effect.succeed([])),
      status: Effect.fn("FileHttpApi.status")(() => Effect.succeed([])),
      list: Effect.fn("FileHttpApi.list")(function* ({ query: { path } }) {
        const instance = yield* InstanceState.context
        const root = projectRoot(instance)
        const isIgnored = yield* ignoredIn(root)
        const entries = yield* inLocation((fileSystem) => fileSystem.list({ path }))
        return entries.map(({ path, type }) => {
          // Entries are relative to the instance's directory but the rules to the project root.
          // With the root `/p` and the directory `/p/src`, the entry `a/` becomes `/p/src/a` and
          // is checked as `src/a/`. The slash is put back since some rules match directories only.
          const absolute = resolve(instance.directory, withoutSlash(path))
          const inProject = relative(root, absolute).replaceAll(sep, "/")
          return {
            name: absolute.slice(absolute.lastIndexOf(sep) + 1),
            path,
            absolute,
            type,
            ignored: isIgnored(type === "directory" ? `${inProject}/` : inProject),
          }
        })
      }, unlessGone),
      content: Effect.fn("FileHttpApi.content")(
        function* ({ query: { path } }) {
          // Not wrapped in `unlessGone` like the other handlers: the catch below turns expected
          // failures of the read into a 400, while defects pass through it.
          const directory = yield* InstanceState.directory
          const absolute = resolve(directory, path)
          const isInside = FSUtil.contains(directory, absolute)
          // A missing file inside the directory reads as empty text. A path outside skips this
          // shortcut, whether or not it exists, and is left to the read below.
          if (isInside && !(yield* files.existsSafe(absolute))) return { type: "text" as const, content: "" }
          const { content, mime } = yield* inLocation((fileSystem) => fileSystem.read({ path }))
          const text = textOf(content)
          if (text !== undefined) return { type: "text" as const, content: text }
          const encoded = Buffer.from(content).toString("base64")
          return { type: "binary" as const, content: encoded, encoding: "base64" as const, mimeType: mime }
        },
        Effect.catch(({ message }) => Effect.succeed(badRequest(message, "Query"))),
      ),
    })
  }),
)
