/**
 * The terminals of a location. A program keeps running while nobody looks; whoever comes back gets what it has printed
 * meanwhile:
 *
 *     const { replay, activate } = yield* terminals.attach(id, { cursor, onData, onEnd })
 */
import { Context, type Duration, Effect, FiberSet, Layer } from "effect"
import * as ConfigV2 from "../../config/next/ConfigV2.ts"
import { sharedEnvironment } from "../../foundation/environment/sharedEnvironment.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as LocationServiceMap from "../LocationServiceMap.ts"
import * as Shell from "../shell/Shell.ts"
import { Audience, type Listener } from "./Audience.ts"
import {
  Created,
  type CreateInput,
  Deleted,
  Exited,
  ExitedError,
  ID,
  type Info,
  NotFoundError,
  Updated,
  type UpdateInput,
} from "./PtyInfo.ts"
import { RecentOutput } from "./RecentOutput.ts"
import { type Program, startProgram } from "./startProgram.ts"

export type { End, Listener } from "./Audience.ts"
export * from "./PtyInfo.ts"

export interface AttachInput extends Listener {
  /** The position in the output from which on to hear it. -1 is the present; without one, all that is kept is heard. */
  readonly cursor?: number | undefined
}

export interface Attachment {
  readonly replay: string
  /** The position at which the replay ends. */
  readonly cursor: number
  readonly write: (text: string) => void
  /** From now on the listener hears what came after the replay. */
  readonly activate: () => void
  readonly detach: () => void
}

export interface Interface {
  /** Also those whose program has ended, in the order of their creation. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  readonly get: (id: ID) => Effect.Effect<Info, NotFoundError>
  readonly create: (input?: CreateInput) => Effect.Effect<Info>
  readonly update: (id: ID, input: UpdateInput) => Effect.Effect<Info, NotFoundError>
  /** What a program that has ended is told is lost. */
  readonly write: (id: ID, text: string) => Effect.Effect<void, NotFoundError>
  readonly attach: (id: ID, input: AttachInput) => Effect.Effect<Attachment, NotFoundError | ExitedError>
  readonly remove: (id: ID) => Effect.Effect<void, NotFoundError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Pty") {}

/** How many are kept after their program has ended. */
const EXITED_LIMIT = 25

interface Session {
  info: Info
  readonly program: Program
  readonly output: RecentOutput
  readonly audience: Audience
  readonly registrations: Array<{ readonly dispose: () => void }>
}

const utf8 = { LC_ALL: "C.UTF-8", LC_CTYPE: "C.UTF-8", LANG: "C.UTF-8" }

const environmentWith = (env: CreateInput["env"]) => ({
  ...sharedEnvironment(),
  ...env,
  TERM: "xterm-256color",
  TESSARET_TERMINAL: "1",
  ...(process.platform === "win32" && utf8),
})

const isRunning = ({ info }: Session) => info.status === "running"

/** The terminal may have closed a moment before its end is told. */
const attempt = (work: () => void) => {
  try {
    work()
  } catch {
    // There is nobody left to tell.
  }
}

/** Asks the program to end. One that doesn't in time is killed with its whole group, as is one that is left behind. */
const endProgram = ({ pid, kill, onExit }: Program, patience: Duration.Input) =>
  Effect.callback<void>((resume) => {
    onExit(() => resume(Effect.void))
    attempt(() => kill())
  }).pipe(
    Effect.interruptible,
    Effect.timeout(patience),
    Effect.onError(() => Effect.sync(() => attempt(() => process.kill(-pid, "SIGKILL")))),
    Effect.ignore,
  )

/** Nobody hears of the session from now on. Its program has that long for its last words. */
const tearDown = (session: Session, patience: Duration.Input) => {
  session.registrations.forEach(({ dispose }) => dispose())
  session.audience.end({})
  return isRunning(session) ? endProgram(session.program, patience) : Effect.void
}

const startOf = (cursor: number | undefined, { end }: RecentOutput) => {
  if (cursor === -1) return end
  return Number.isSafeInteger(cursor) ? Math.max(0, cursor!) : 0
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* ConfigV2.Service
    const events = yield* EventV2.Service
    const location = yield* Location.Service
    const locations = yield* LocationServiceMap.Service
    const here = Effect.provideService(Location.Service, location)
    const inBackground = yield* FiberSet.makeRuntime()
    const sessions = new Map<ID, Session>()
    const exited = new Set<ID>()

    yield* Effect.addFinalizer(() =>
      Effect.suspend(() => {
        const ends = [...sessions.values()].map((session) => tearDown(session, "1 second"))
        sessions.clear()
        return Effect.all(ends, { concurrency: "unbounded", discard: true })
      }),
    )

    // A program at work is use, though nobody asks for it.
    const stayOpen = Effect.suspend(() =>
      [...sessions.values()].some(isRunning) ? locations.touch(location) : Effect.void,
    )
    yield* Effect.forkScoped(Effect.forever(Effect.delay(stayOpen, "30 minutes")))

    const requireSession = Effect.fn("Pty.requireSession")(function* (id: ID) {
      return sessions.get(id) ?? (yield* new NotFoundError({ ptyID: id }))
    })

    const removeSession = Effect.fnUntraced(function* (session: Session) {
      const { id } = session.info
      sessions.delete(id)
      exited.delete(id)
      yield* Effect.logInfo("removing session", { id })
      inBackground(tearDown(session, "5 seconds"))
      yield* here(events.publish(Deleted, { id }))
    })

    const afterExit = Effect.fnUntraced(function* (id: ID, exitCode: number) {
      yield* Effect.logInfo("session exited", { id, exitCode })
      yield* here(events.publish(Exited, { id, exitCode }))
      while (exited.size > EXITED_LIMIT) yield* removeSession(sessions.get([...exited][0]!)!)
    })

    const end = (session: Session, code: number) => {
      if (!isRunning(session)) return
      // Windows also has codes that are negative as numbers of 32 bits.
      const exitCode = code >>> 0
      session.info = { ...session.info, status: "exited", exitCode }
      session.audience.end({ exitCode })
      exited.add(session.info.id)
      inBackground(afterExit(session.info.id, exitCode))
    }

    const open = (info: Info, program: Program) => {
      const session: Session = {
        info,
        program,
        output: new RecentOutput(),
        audience: new Audience(),
        registrations: [],
      }
      sessions.set(info.id, session)
      const print = (text: string) => {
        session.output.append(text)
        session.audience.tell(text)
      }
      session.registrations.push(
        program.onData(print),
        program.onExit(({ exitCode }) => end(session, exitCode)),
      )
    }

    const create = Effect.fn("Pty.create")(function* (input: CreateInput = {}) {
      const id = ID.ascending()
      const command = input.command || Shell.preferred(ConfigV2.latest(yield* config.entries(), "shell"))
      const args = [...(input.args ?? []), ...(Shell.login(command) ? ["-l"] : [])]
      const cwd = input.cwd || location.directory
      yield* Effect.logInfo("creating session", { id, cmd: command, args, cwd })
      const program = yield* Effect.promise(() => startProgram({ command, args, cwd, env: environmentWith(input.env) }))
      const title = input.title || `Terminal ${id.slice(-4)}`
      const info: Info = { id, title, command, args, cwd, status: "running", pid: program.pid }
      open(info, program)
      yield* here(events.publish(Created, { info }))
      return info
    }, Effect.uninterruptible)

    return Service.of({
      create,
      list: Effect.fn("Pty.list")(() => Effect.sync(() => [...sessions.values()].map(({ info }) => info))),
      get: Effect.fn("Pty.get")((id) => Effect.map(requireSession(id), ({ info }) => info)),
      update: Effect.fn("Pty.update")(function* (id, { title, size }) {
        const session = yield* requireSession(id)
        if (title) session.info = { ...session.info, title }
        if (size && isRunning(session)) attempt(() => session.program.resize(size.cols, size.rows))
        const { info } = session
        yield* here(events.publish(Updated, { info }))
        return info
      }),
      write: Effect.fn("Pty.write")(function* (id, text) {
        const session = yield* requireSession(id)
        if (isRunning(session)) session.program.write(text)
      }),
      attach: Effect.fn("Pty.attach")(function* (id, { cursor, ...listener }) {
        const session = yield* requireSession(id)
        if (!isRunning(session)) return yield* new ExitedError({ ptyID: id })
        yield* Effect.logInfo("client attached to session", { id, directory: location.directory })
        const { output, audience, program } = session
        return {
          ...audience.follow(listener),
          replay: output.since(startOf(cursor, output)),
          cursor: output.end,
          write: (text: string) => {
            if (isRunning(session)) program.write(text)
          },
        }
      }),
      remove: Effect.fn("Pty.remove")((id) => Effect.flatMap(requireSession(id), removeSession)),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [ConfigV2.node, EventV2.node, Location.node, LocationServiceMap.node],
})

export const use = serviceUse(Service)
