/**
 * What every tool does around its work: it finds the file that is meant, asks in the name of its call, and says in one
 * sentence that it couldn't.
 *
 *     execute: Effect.fnUntraced(function* ({ path }, context) {
 *       const { canonical, resource } = yield* access.locate(context, path)
 *       yield* access.ask(context, { action: "read", resources: [resource], save: ["*"] })
 *       …
 *     }, (work, { path }) => ToolAccess.orFail(work, `Unable to read ${path}`))
 */
import { Cause, Context, Effect, Layer } from "effect"
import type { PlatformError } from "effect/PlatformError"
import * as Permissions from "../../agent/next/Permissions.ts"
import * as LocationMutation from "../../file/LocationMutation.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { ToolFailure } from "../../llm/LLMError.ts"
import * as PermissionV2 from "../../permission/next/PermissionV2.ts"
import type { NotFoundError } from "../../session/next/sessionErrors.ts"
import * as QuestionV2 from "../../session/next/QuestionV2.ts"
import type { ToolContext } from "./RunnerTool.ts"

type Wish = Pick<PermissionV2.AssertInput, "action" | "resources" | "save" | "metadata">

type Denial = PermissionV2.BlockedError | PermissionV2.CorrectedError | NotFoundError

type Located<A> = Effect.Effect<A, Denial | LocationMutation.PathError | PlatformError>

export interface Interface {
  readonly ask: (context: ToolContext, wish: Wish) => Effect.Effect<void, Denial>
  /** Asks first when the path leaves the location. */
  readonly locate: (context: ToolContext, path: string) => Located<LocationMutation.Target>
  /** The same for several, which must all be usable before the user is asked, once for each directory. */
  readonly locateAll: (
    context: ToolContext,
    paths: ReadonlyArray<string>,
  ) => Located<ReadonlyArray<LocationMutation.Target>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/ToolAccess") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const permissions = yield* Permissions.Service
    const paths = yield* LocationMutation.Service

    const ask: Interface["ask"] = ({ sessionID, agent, assistantMessageID: messageID, toolCallID: callID }, wish) =>
      permissions.assert({ ...wish, sessionID, agent, source: { type: "tool", messageID, callID } })

    const locateAll: Interface["locateAll"] = Effect.fn("ToolAccess.locateAll")(function* (context, named) {
      const targets = yield* Effect.forEach(named, (path) => paths.resolve({ path }))
      const outside = targets.flatMap(({ externalDirectory }) => externalDirectory ?? [])
      for (const directory of new Map(outside.map((each) => [each.resource, each])).values())
        yield* ask(context, LocationMutation.externalDirectoryPermission(directory))
      return targets
    })

    return Service.of({
      ask,
      locate: (context, path) => Effect.map(locateAll(context, [path]), ([target]) => target!),
      locateAll,
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [Permissions.node, LocationMutation.node] })

/** The user has said no, and wants to say more. */
export const isDeclined = (cause: Cause.Cause<unknown>): boolean =>
  cause.reasons.some(
    (reason) =>
      Cause.isDieReason(reason) &&
      (reason.defect instanceof PermissionV2.DeclinedError || reason.defect instanceof QuestionV2.RejectedError),
  )

/**
 * The model reads the tool's own words, or else these, with what the user has said to it. A refusal without a word stays a
 * defect: it ends the turn.
 */
export const orFail = <A, R>(work: Effect.Effect<A, unknown, R>, message: string): Effect.Effect<A, ToolFailure, R> =>
  Effect.catchCause(work, (cause) => {
    if (isDeclined(cause) || Cause.hasInterrupts(cause)) return Effect.failCause(cause as Cause.Cause<never>)
    const error = Cause.squash(cause)
    if (error instanceof ToolFailure) return Effect.fail(error)
    const feedback =
      error instanceof PermissionV2.CorrectedError ? `. The user rejected it and says: ${error.feedback}` : ""
    return Effect.fail(new ToolFailure({ message: message + feedback, error }))
  })
