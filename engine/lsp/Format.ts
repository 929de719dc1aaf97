/** The formatters of a directory, which put in order what an agent has written. They run only where the configuration wants them. */
import { readFile, writeFile } from "node:fs/promises"
import { extname } from "node:path"
import { Clock, Context, Duration, Effect, Layer, Schema } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import * as Config from "../config/Config.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as AppProcess from "../foundation/process/AppProcess.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { withTimeout } from "../foundation/withTimeout.ts"
import { enabledFormatters } from "./format/enabledFormatters.ts"
import type { Command, Formatter } from "./format/Formatter.ts"
import { withPauses } from "./format/withPauses.ts"
import * as Means from "./Means.ts"
import { environmentWith } from "./server/launch.ts"

export const Status = Schema.Struct({
  name: Schema.String,
  extensions: Schema.Array(Schema.String),
  /** Whether it can be used here now. */
  enabled: Schema.Boolean,
}).annotate({ identifier: "FormatterStatus" })
export type Status = typeof Status.Type

export interface Interface {
  readonly init: () => Effect.Effect<void>
  readonly status: () => Effect.Effect<ReadonlyArray<Status>>
  /** Formats the file in place. Tells whether there was anything to do it with; what goes wrong is only logged. */
  readonly file: (path: string) => Effect.Effect<boolean>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Format") {}

/** One that has to be installed first may take longer: it is there for a later file. */
const longestSearch = 5000
const longestRun = Duration.seconds(30)
/** One that took all of that is left alone for so long. */
const pause = Duration.minutes(5)

/** With code 1, many say only that they have left something to do by hand. */
const hasFailed = (exitCode: number) => exitCode > 1

const withFile = (command: Command, path: string): Command => {
  const [program, ...args] = command.map((part) => part.replace("$FILE", () => path))
  return [program ?? "", ...args]
}

const readIfThere = (file: string) => readFile(file).catch(() => undefined)

const restore = async (file: string, before: Buffer) => {
  if (!(await readIfThere(file))?.equals(before)) await writeFile(file, before)
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const processes = yield* AppProcess.Service
    const { flags, packageExecutable } = yield* Means.make
    const means = { experimentalOxfmt: flags.experimentalOxfmt, packageExecutable: withPauses(packageExecutable) }

    const open = Effect.fn("Format.state")(function* () {
      const { formatter } = yield* config.get()
      if (!formatter) yield* Effect.logInfo("all formatters are disabled")
      yield* Effect.logInfo("init")
      return {
        formatters: [...enabledFormatters(formatter).values()],
        commands: new Map<string, Command>(),
        /** Until when a formatter that hung isn't used. */
        pauses: new Map<string, number>(),
      }
    })
    const state = yield* InstanceState.make(open)
    const current = InstanceState.get(state)

    /** Only what was found is remembered: the rest may be installed at any time. */
    const commandOf = Effect.fnUntraced(function* ({ name, find }: Formatter) {
      const { commands } = yield* current
      const { directory, worktree } = yield* InstanceState.context
      const search = async () => {
        const command = await find({ directory, worktree, ...means })
        if (command) commands.set(name, command)
        return command
      }
      return (
        commands.get(name) ?? (yield* Effect.promise(() => withTimeout(search(), longestSearch).catch(() => undefined)))
      )
    })

    const run = Effect.fnUntraced(function* (command: Command, file: string, { environment }: Formatter) {
      yield* Effect.logInfo("running", { command })
      const [program, ...args] = withFile(command, file)
      const cwd = yield* InstanceState.directory
      const options = {
        cwd,
        env: environmentWith(environment),
        stdin: "ignore",
        stdout: "ignore",
        stderr: "ignore",
      } as const
      return yield* processes.run(ChildProcess.make(program, args, options), { timeout: longestRun }).pipe(
        Effect.tap(({ exitCode }) => (exitCode === 0 ? Effect.void : Effect.logError("failed", { command }))),
        Effect.map(({ exitCode }) => !hasFailed(exitCode)),
        Effect.catch((cause) =>
          Effect.as(
            Effect.logError("failed to format file", {
              error: "spawn failed",
              command,
              file,
              cause: errorMessage(cause),
            }),
            false,
          ),
        ),
      )
    })

    /** One that fails or is stopped may leave half a file behind; one that reads and writes it at once, nothing. */
    const runSafely = Effect.fnUntraced(function* (command: Command, file: string, formatter: Formatter) {
      const before = yield* Effect.tryPromise(() => readFile(file))
      const putBack = Effect.ignore(
        Effect.tryPromise(() => restore(file, before)),
        { log: "Error" },
      )
      const [duration, isDone] = yield* run(command, file, formatter).pipe(
        Effect.timed,
        Effect.onInterrupt(() => putBack),
      )
      if (Duration.isGreaterThanOrEqualTo(duration, longestRun))
        (yield* current).pauses.set(formatter.name, (yield* Clock.currentTimeMillis) + Duration.toMillis(pause))
      const now = yield* Effect.promise(() => readIfThere(file))
      if (!isDone || !now?.length) yield* putBack
    })

    return Service.of({
      init: Effect.fn("Format.init")(() => Effect.asVoid(current)),
      status: Effect.fn("Format.status")(function* () {
        const { formatters } = yield* current
        const statusOf = (formatter: Formatter) =>
          Effect.map(commandOf(formatter), (command) => ({
            name: formatter.name,
            extensions: formatter.extensions,
            enabled: command !== undefined,
          }))
        return yield* Effect.forEach(formatters, statusOf, { concurrency: "unbounded" })
      }),
      file: Effect.fn("Format.file")(function* (path) {
        yield* Effect.logInfo("formatting", { file: path })
        const { formatters, pauses } = yield* current
        const now = yield* Clock.currentTimeMillis
        const fitting = formatters.filter(
          ({ name, extensions }) => extensions.includes(extname(path)) && now >= (pauses.get(name) ?? 0),
        )
        const found = yield* Effect.forEach(
          fitting,
          (formatter) => Effect.map(commandOf(formatter), (command) => ({ formatter, command })),
          { concurrency: "unbounded" },
        )
        const usable = found.flatMap(({ formatter, command }) => (command ? [{ formatter, command }] : []))
        for (const { formatter, command } of usable)
          yield* Effect.ignore(runSafely(command, path, formatter), { log: "Error" })
        return usable.length > 0
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [Config.node, AppProcess.node, ...Means.needed] })

export const use = serviceUse(Service)
