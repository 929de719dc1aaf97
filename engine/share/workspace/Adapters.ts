/** Asks the adapters of a project. Their answers come from outside the engine, so each is looked at. */
import { Effect, Schema } from "effect"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import { type AdapterContext, Configured, type Info, Listed, Target } from "../../plugin/WorkspaceAdapter.ts"
import * as WorkspaceAdapters from "../../plugin/WorkspaceAdapters.ts"
import * as Worktree from "../../project/worktree/Worktree.ts"
import { makeWorktreeAdapter } from "./worktreeAdapter.ts"

export class UnknownAdapter extends Schema.TaggedError<UnknownAdapter>()("UnknownWorkspaceAdapter", {
  type: Schema.String,
}) {
  override get message() {
    return `Unknown workspace adapter: ${this.type}`
  }
}

type Call = (context: AdapterContext) => unknown

const call = Effect.fnUntraced(function* ({ run }: WorkspaceAdapters.Offer, work: Call) {
  const context = { instance: yield* InstanceRef, workspaceID: yield* InstanceState.workspaceID }
  return yield* ContextBridge.fromPromise(async () => run(() => work(context)))
})

const readConfigured = Schema.decodeUnknownEffect(Configured)
const readTarget = Schema.decodeUnknownEffect(Target)
const readList = Schema.decodeUnknownEffect(Schema.Array(Listed))

export const make = Effect.gen(function* () {
  const { offersFor } = yield* WorkspaceAdapters.Service
  const runPromise = Effect.runPromiseWith(yield* Effect.context<never>())
  const builtIn: ReadonlyArray<readonly [string, WorkspaceAdapters.Offer]> = [
    ["worktree", { adapter: makeWorktreeAdapter(yield* Worktree.Service, runPromise), run: (work) => work() }],
  ]

  /** The engine's own kinds come first, unless a plugin has taken the place of one. */
  const registered = (projectID: string) => new Map([...builtIn, ...offersFor(projectID)])

  const offerOf = Effect.fnUntraced(function* ({ projectID, type }: Pick<Info, "projectID" | "type">) {
    return registered(projectID).get(type) ?? (yield* new UnknownAdapter({ type }))
  })

  return {
    describe: (projectID: string) =>
      [...registered(projectID)].map(([type, { adapter }]) => {
        const { name, description } = adapter
        return { type, name, description }
      }),
    configure: Effect.fnUntraced(function* (info: Info) {
      const offer = yield* offerOf(info)
      return yield* readConfigured(yield* call(offer, (context) => offer.adapter.configure(info, context)))
    }),
    create: Effect.fnUntraced(function* (info: Info, env: Readonly<Record<string, string | undefined>>) {
      const offer = yield* offerOf(info)
      yield* call(offer, (context) => offer.adapter.create(info, env, undefined, context))
    }),
    remove: Effect.fnUntraced(function* (info: Info) {
      const offer = yield* offerOf(info)
      yield* call(offer, (context) => offer.adapter.remove(info, context))
    }),
    target: Effect.fnUntraced(function* (info: Info) {
      const offer = yield* offerOf(info)
      return yield* readTarget(yield* call(offer, (context) => offer.adapter.target(info, context)))
    }),
    /** What all of them know already. One that fails knows nothing. */
    list: (projectID: string) =>
      Effect.forEach(
        registered(projectID),
        ([type, offer]) =>
          call(offer, (context) => offer.adapter.list?.(context) ?? []).pipe(
            Effect.flatMap(readList),
            Effect.catch((error) => Effect.as(Effect.logWarning("workspace adapter list failed", { type, error }), [])),
          ),
        { concurrency: "unbounded" },
      ).pipe(Effect.map((lists) => lists.flat())),
  }
})
export type Adapters = Effect.Success<typeof make>
