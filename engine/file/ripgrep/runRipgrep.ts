import { Effect, Fiber, Stream } from "effect"
import * as ChildProcess from "effect/process/ChildProcess"
import type * as AppProcess from "../../foundation/process/AppProcess.ts"
import { collectBytes } from "../../foundation/process/collectBytes.ts"
import { waitForAbort } from "../../foundation/process/waitForAbort.ts"
import type * as RipgrepBinary from "./RipgrepBinary.ts"
import { RipgrepError } from "./RipgrepError.ts"
import { splitRecords } from "./splitRecords.ts"

export interface Request<Row> {
  readonly cwd: string
  readonly args: ReadonlyArray<string>
  /** How many rows are wanted. The program is stopped once there is one more. */
  readonly limit: number
  /** Makes a row of a line, or nothing. It may throw a `RipgrepError`. */
  readonly parse: (line: string) => Row | undefined
  /** Hears of each row as it arrives. */
  readonly onItem?: ((row: Row) => void) | undefined
  readonly signal?: AbortSignal | undefined
  /** What is searched in place of files. */
  readonly stdin?: Stream.Stream<Uint8Array> | undefined
}

export interface Found<Row> {
  /** In ripgrep's own order. */
  readonly rows: ReadonlyArray<Row>
  /** What it had to say about files that it couldn't read, or about its arguments. */
  readonly complaint?: string
}

interface Services {
  readonly binary: RipgrepBinary.Interface
  readonly programs: AppProcess.Interface
}

const ERROR_BYTES = 8192

const asRipgrepError = (cause: unknown) =>
  cause instanceof RipgrepError ? cause : new RipgrepError({ message: "ripgrep execution failed", cause })

const search = Effect.fnUntraced(function* <Row>({ binary, programs }: Services, request: Request<Row>) {
  const { cwd, args, limit, parse, onItem, stdin = "ignore" } = request
  const command = ChildProcess.make(yield* binary.filepath, args, { cwd, stdin })
  const handle = yield* programs.spawn(command)
  const errors = yield* Effect.forkScoped(collectBytes(handle.stderr, ERROR_BYTES))

  const rows: Array<Row> = []
  const add = (line: string) => {
    const row = line === "" ? undefined : parse(line)
    if (row === undefined) return
    rows.push(row)
    if (rows.length <= limit) onItem?.(row)
  }
  yield* handle.stdout.pipe(
    Stream.decodeText(),
    splitRecords,
    Stream.mapEffect((line) => Effect.try({ try: () => add(line), catch: asRipgrepError })),
    Stream.takeUntil(() => rows.length > limit),
    Stream.runDrain,
  )
  if (rows.length > limit) return { rows: rows.slice(0, limit) }

  const exitCode = yield* handle.exitCode
  const complaint = (yield* Fiber.join(errors)).bytes.toString("utf8").trim()
  if (exitCode > 2) return yield* new RipgrepError({ message: complaint || `ripgrep failed with code ${exitCode}` })
  return { rows, complaint }
}, Effect.scoped)

export const runRipgrep = <Row>(services: Services, request: Request<Row>): Effect.Effect<Found<Row>, RipgrepError> => {
  const found: Effect.Effect<Found<Row>, unknown> = search(services, request)
  return Effect.mapError(request.signal ? Effect.raceFirst(found, waitForAbort(request.signal)) : found, asRipgrepError)
}
