/**
 * Lets the tools of a location pass, refuses them, or asks the user:
 *
 *     yield* permissions.assert({ sessionID, agent, action: "bash", resources: commands, save: commands, source })
 */
import { Context, Deferred, Effect, Layer, Struct } from "effect"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as Wildcard from "../../foundation/Wildcard.ts"
import * as PermissionSaved from "../../permission/next/PermissionSaved.ts"
import {
  type AskResult,
  Asked,
  type AssertInput,
  BlockedError,
  CorrectedError,
  DeclinedError,
  type Effect as Verdict,
  evaluateIn,
  ID,
  missingAgentPermissions,
  NotFoundError,
  Replied,
  type Reply,
  type ReplyInput,
  Request,
  type Ruleset,
} from "../../permission/next/PermissionV2.ts"
import { NotFoundError as SessionNotFoundError } from "../../session/next/sessionErrors.ts"
import * as SessionStore from "../../session/next/SessionStore.ts"
import * as AgentV2 from "./AgentV2.ts"

export interface Interface {
  /** Doesn't wait: the request stands until somebody answers it. */
  readonly ask: (input: AssertInput) => Effect.Effect<AskResult, SessionNotFoundError>
  /** Returns when the work may begin. A rejection without a word is a defect, which ends the turn. */
  readonly assert: (input: AssertInput) => Effect.Effect<void, BlockedError | CorrectedError | SessionNotFoundError>
  /** What may be done to without asking, for those who come across more resources than anybody could be asked about. */
  readonly allows: (
    input: Omit<AssertInput, "resources">,
  ) => Effect.Effect<(resource: string) => boolean, SessionNotFoundError>
  /** A rejection concerns everything that the session asks for at this moment. */
  readonly reply: (input: ReplyInput) => Effect.Effect<void, NotFoundError>
  /** What waits for an answer, the oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<Request>>
  readonly get: (id: ID) => Effect.Effect<Request | undefined>
  readonly forSession: (id: SessionID) => Effect.Effect<ReadonlyArray<Request>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Permission") {}

type Subject = Pick<AssertInput, "sessionID" | "agent">

interface Entry {
  readonly request: Request
  readonly agent: AssertInput["agent"]
  readonly answer: Deferred.Deferred<void, CorrectedError | DeclinedError>
}

/** The strictest of them. */
const verdictOf = (verdicts: ReadonlyArray<Verdict>): Verdict => {
  if (verdicts.includes("deny")) return "deny"
  return verdicts.includes("ask") ? "ask" : "allow"
}

/** A command that the user allowed is that command, whatever stars it has. */
const isSaved = (saved: ReadonlyArray<PermissionSaved.Info>, action: string, resource: string) =>
  saved.some((one) => {
    if (one.action !== action) return false
    return one.resource === resource || (action !== "bash" && Wildcard.match(resource, one.resource))
  })

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const agents = yield* AgentV2.Service
    const events = yield* EventV2.Service
    const location = yield* Location.Service
    const approvals = yield* PermissionSaved.Service
    const sessions = yield* SessionStore.Service
    const here = Effect.provideService(Location.Service, location)
    const projectID = location.project.id
    const pending = new Map<ID, Entry>()

    yield* Effect.addFinalizer(() => {
      const left = [...pending.values()]
      pending.clear()
      return Effect.forEach(left, ({ answer }) => Deferred.fail(answer, new DeclinedError()), { discard: true })
    })

    const configured = Effect.fn("PermissionV2.configured")(function* ({ sessionID, agent }: Subject) {
      const session = yield* sessions.get(sessionID)
      if (!session) return yield* new SessionNotFoundError({ sessionID })
      const found = yield* agents.resolve(agent ?? session.agent)
      return found ? [...found.permissions, ...(yield* sessions.rules(sessionID))] : missingAgentPermissions
    })

    /** What the user allowed for good lifts no ban. */
    const judge = (
      rules: Ruleset,
      saved: ReadonlyArray<PermissionSaved.Info>,
      { action, resources }: Pick<AssertInput, "action" | "resources">,
    ) =>
      verdictOf(
        resources.map((resource) => {
          const { effect } = evaluateIn(location.directory, action, resource, rules)
          return effect === "ask" && isSaved(saved, action, resource) ? "allow" : effect
        }),
      )

    const evaluateInput = Effect.fnUntraced(function* (input: AssertInput) {
      const rules = yield* configured(input)
      return { rules, effect: judge(rules, yield* approvals.list({ projectID }), input) }
    })

    const requestOf = (input: AssertInput) =>
      Request.make({ ...Struct.omit(input, ["agent"]), id: input.id ?? ID.create() })

    const open = Effect.fnUntraced(function* (request: Request, agent: AssertInput["agent"]) {
      if (pending.has(request.id)) return yield* Effect.die(new Error(`Duplicate pending permission ID: ${request.id}`))
      const entry: Entry = { request, agent, answer: Deferred.makeUnsafe() }
      pending.set(request.id, entry)
      const forget = Effect.sync(() => pending.delete(request.id))
      yield* Effect.onError(here(events.publish(Asked, request)), () => forget)
      return entry
    }, Effect.uninterruptible)

    /** The caller goes on even if nobody could be told. */
    const settle = (
      { request, answer }: Entry,
      reply: Reply,
      outcome: Effect.Effect<void, CorrectedError | DeclinedError>,
    ) => {
      pending.delete(request.id)
      const { sessionID, id: requestID } = request
      return Effect.ensuring(
        here(events.publish(Replied, { sessionID, requestID, reply })),
        Deferred.complete(answer, outcome),
      )
    }

    const rejectAll = Effect.fnUntraced(function* (entry: Entry, message: string | undefined) {
      const refusal = message ? new CorrectedError({ feedback: message }) : new DeclinedError()
      yield* settle(entry, "reject", Effect.fail(refusal))
      for (const other of [...pending.values()])
        if (other.request.sessionID === entry.request.sessionID)
          yield* settle(other, "reject", Effect.fail(new DeclinedError()))
    })

    /** What else has become allowed needn't be asked any more. */
    const approveOthers = Effect.fnUntraced(function* () {
      for (const entry of [...pending.values()]) {
        const { request, agent } = entry
        const judged = yield* Effect.option(evaluateInput({ ...request, agent }))
        if (judged._tag === "Some" && judged.value.effect === "allow") yield* settle(entry, "always", Effect.void)
      }
    })

    const list = () => Array.from(pending.values(), ({ request }) => request)

    return Service.of({
      ask: Effect.fn("PermissionV2.ask")(function* (input) {
        const { effect } = yield* evaluateInput(input)
        const request = requestOf(input)
        if (effect === "ask") yield* open(request, input.agent)
        return { id: request.id, effect }
      }),
      assert: Effect.fn("PermissionV2.assert")((input) =>
        Effect.uninterruptibleMask((restore) =>
          Effect.gen(function* () {
            const { rules, effect } = yield* evaluateInput(input)
            if (effect === "allow") return
            if (effect === "deny")
              return yield* new BlockedError({
                rules: rules.filter((rule) => Wildcard.match(input.action, rule.action)),
              })
            const { request, answer } = yield* open(requestOf(input), input.agent)
            yield* restore(Deferred.await(answer)).pipe(
              Effect.ensuring(Effect.sync(() => pending.delete(request.id))),
              Effect.catchTag("PermissionV2.DeclinedError", (declined) => Effect.die(declined)),
            )
          }),
        ),
      ),
      allows: Effect.fn("PermissionV2.allows")(function* ({ action, ...subject }) {
        const [rules, saved] = [yield* configured(subject), yield* approvals.list({ projectID })]
        return (resource) => judge(rules, saved, { action, resources: [resource] }) === "allow"
      }),
      reply: Effect.fn("PermissionV2.reply")(function* ({ requestID, reply, message }) {
        const entry = pending.get(requestID)
        if (!entry) return yield* new NotFoundError({ requestID })
        if (reply === "reject") return yield* rejectAll(entry, message)
        const { action, save: resources = [] } = entry.request
        const isForGood = reply === "always" && resources.length > 0
        if (isForGood) yield* approvals.add({ projectID, action, resources })
        yield* settle(entry, reply, Effect.void)
        if (isForGood) yield* approveOthers()
      }, Effect.uninterruptible),
      list: Effect.fn("PermissionV2.list")(() => Effect.sync(list)),
      get: Effect.fn("PermissionV2.get")((id) => Effect.sync(() => pending.get(id)?.request)),
      forSession: Effect.fn("PermissionV2.forSession")((id) =>
        Effect.sync(() => list().filter(({ sessionID }) => sessionID === id)),
      ),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [AgentV2.node, EventV2.node, Location.node, PermissionSaved.node, SessionStore.node],
})

export const use = serviceUse(Service)
