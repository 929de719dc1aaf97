/**
 * What a system prompt says about the surroundings: each source gives a value, a text about it, and a text about its change.
 * A snapshot of all values tells later what is news.
 */
import { isDeepStrictEqual } from "node:util"
import { Effect, Exit, Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { own } from "../../llm/own.ts"

/** A namespace and a name, such as "core/date". */
export const Key = Schema.String.check(Schema.isPattern(/^[a-z0-9][a-z0-9._-]*\/[a-z0-9][a-z0-9._/-]*$/)).pipe(
  Schema.brand("SystemContext.Key"),
)
export type Key = typeof Key.Type

const SourceSnapshot = Schema.Struct({
  value: Schema.Unknown,
  /** What to say when the source is gone. */
  removed: optionalOmitted(Schema.NonEmptyString),
})
type SourceSnapshot = typeof SourceSnapshot.Type

export const Snapshot = Schema.Record(Schema.String, SourceSnapshot)
export type Snapshot = typeof Snapshot.Type

/** The source can't be read now. What was said about it stays true. */
export const unavailable: unique symbol = Symbol("unavailable")
export type Unavailable = typeof unavailable

export interface Source<A> {
  readonly key: string
  readonly codec: Schema.Codec<A, unknown>
  readonly load: Effect.Effect<A | Unavailable>
  readonly baseline: (value: A) => string
  readonly update: (previous: A, current: A) => string
  /** Without it, a new baseline is written when the source is gone. */
  readonly removed?: (value: A) => string
}

interface Rendered {
  readonly text: string
  readonly snapshot: SourceSnapshot
}

type Comparison =
  | { readonly _tag: "Incompatible" }
  | { readonly _tag: "Unchanged" }
  | { readonly _tag: "Updated"; readonly render: () => Rendered }

interface Observation {
  readonly baseline: () => Rendered
  readonly compare: (previous: unknown) => Comparison
}

export interface Entry {
  readonly key: Key
  readonly load: Effect.Effect<Observation | Unavailable>
}

export type SystemContext = ReadonlyArray<Entry>

export type Observed =
  | (Observation & { readonly _tag: "Available"; readonly key: Key })
  | { readonly _tag: "Unavailable"; readonly key: Key }

export interface Generation {
  readonly baseline: string
  readonly snapshot: Snapshot
}

interface Updated {
  readonly _tag: "Updated"
  readonly text: string
  readonly snapshot: Snapshot
}

export type Reconciliation = { readonly _tag: "Replace" } | { readonly _tag: "Unchanged" } | Updated

export type Result =
  | { readonly _tag: "Unchanged" }
  | Updated
  | { readonly _tag: "ReplacementReady"; readonly generation: Generation }
  | { readonly _tag: "ReplacementBlocked" }

export class DuplicateKeyError extends Schema.TaggedError<DuplicateKeyError>()("SystemContext.DuplicateKeyError", {
  key: Schema.String,
}) {
  override get message() {
    return `Duplicate system context key: ${this.key}`
  }
}

export class InitializationBlocked extends Schema.TaggedError<InitializationBlocked>()(
  "SystemContext.InitializationBlocked",
  { keys: Schema.Array(Schema.String) },
) {
  override get message() {
    return `System context initialization blocked by unavailable sources: ${this.keys.join(", ")}`
  }
}

const written = (key: Key, kind: "baseline" | "update" | "removal", text: string): string => {
  if (text === "") throw new Error(`The ${kind} text of system context source ${key} is empty`)
  return text
}

export const make = <A>({ codec, load, ...source }: Source<A>): SystemContext => {
  const key = Key.make(source.key)
  const encode = Schema.encodeSync(codec)
  const observe = (value: A): Observation => {
    const snapshot = (): SourceSnapshot => ({
      value: encode(value),
      ...(source.removed && { removed: written(key, "removal", source.removed(value)) }),
    })
    return {
      baseline: () => ({ text: written(key, "baseline", source.baseline(value)), snapshot: snapshot() }),
      compare: (stored) => {
        const previous = Schema.decodeUnknownExit(codec)(stored)
        if (Exit.isFailure(previous)) return { _tag: "Incompatible" }
        if (isDeepStrictEqual(encode(previous.value), encode(value))) return { _tag: "Unchanged" }
        const text = () => written(key, "update", source.update(previous.value, value))
        return { _tag: "Updated", render: () => ({ text: text(), snapshot: snapshot() }) }
      },
    }
  }
  return [{ key, load: Effect.map(load, (value) => (value === unavailable ? unavailable : observe(value as A))) }]
}

export const empty: SystemContext = []

export const combine = (contexts: ReadonlyArray<SystemContext>): SystemContext => {
  const entries = contexts.flat()
  const repeated = entries.find(({ key }, index) => entries.findIndex((entry) => entry.key === key) !== index)
  if (repeated) throw new DuplicateKeyError({ key: repeated.key })
  return entries
}

const asOneText = (texts: ReadonlyArray<string>) => texts.join("\n\n")

export const observe = (context: SystemContext): Effect.Effect<ReadonlyArray<Observed>> =>
  Effect.forEach(
    context,
    ({ key, load }) =>
      Effect.map(load, (observation): Observed =>
        observation === unavailable ? { _tag: "Unavailable", key } : { _tag: "Available", key, ...observation },
      ),
    { concurrency: "unbounded" },
  )

const isMissing = ({ _tag }: Observed) => _tag === "Unavailable"

export const initializeObservation = (observed: ReadonlyArray<Observed>): Generation => {
  const rendered = observed.flatMap((entry) =>
    entry._tag === "Available" ? [{ key: entry.key, ...entry.baseline() }] : [],
  )
  return {
    baseline: asOneText(rendered.map(({ text }) => text)),
    snapshot: Object.fromEntries(rendered.map(({ key, snapshot }) => [key, snapshot])),
  }
}

export const initialize = Effect.fnUntraced(function* (context: SystemContext) {
  const observed = yield* observe(context)
  const missing = observed.filter(isMissing)
  if (missing.length > 0) return yield* new InitializationBlocked({ keys: missing.map(({ key }) => key) })
  return initializeObservation(observed)
})

/** What has changed since the snapshot, in the order of the sources. Those that are gone come last. */
export const reconcileObservation = (observed: ReadonlyArray<Observed>, previous: Snapshot): Reconciliation => {
  const compared = observed.map((entry) => {
    const stored = own(previous, entry.key)
    return { entry, stored, comparison: entry._tag === "Available" && stored ? entry.compare(stored.value) : undefined }
  })
  if (compared.some(({ comparison }) => comparison?._tag === "Incompatible")) return { _tag: "Replace" }

  const texts: Array<string> = []
  const snapshot: Record<string, SourceSnapshot> = {}
  const tell = (key: Key, { text, snapshot: current }: Rendered) => {
    texts.push(text)
    snapshot[key] = current
  }
  for (const { entry, stored, comparison } of compared) {
    if (comparison?._tag === "Updated") tell(entry.key, comparison.render())
    else if (stored) snapshot[entry.key] = stored
    else if (entry._tag === "Available") tell(entry.key, entry.baseline())
  }

  const known = new Set<string>(observed.map(({ key }) => key))
  for (const key of Object.keys(previous).toSorted()) {
    if (known.has(key)) continue
    const removed = previous[key]?.removed
    if (!removed) return { _tag: "Replace" }
    texts.push(removed)
  }
  return texts.length === 0 ? { _tag: "Unchanged" } : { _tag: "Updated", text: asOneText(texts), snapshot }
}

const replacement = (observed: ReadonlyArray<Observed>): Result =>
  observed.some(isMissing)
    ? { _tag: "ReplacementBlocked" }
    : { _tag: "ReplacementReady", generation: initializeObservation(observed) }

export const reconcile = (context: SystemContext, snapshot: Snapshot): Effect.Effect<Result> =>
  Effect.map(observe(context), (observed) => {
    const result = reconcileObservation(observed, snapshot)
    return result._tag === "Replace" ? replacement(observed) : result
  })

export const replace = (context: SystemContext): Effect.Effect<Result> => Effect.map(observe(context), replacement)
