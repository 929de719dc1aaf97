/**
 * Lets a tool call pass, refuses it, or asks the user:
 *
 *     yield* permissions.ask({ sessionID, permission: "bash", patterns: [command], always: ["git *"], metadata: {}, ruleset })
 */
import { Context, Deferred, Effect, Layer } from "effect"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { projectRoot } from "../foundation/instance/projectRoot.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { CorrectedError, DeniedError, NotFoundError, RejectedError } from "./permissionErrors.ts"
import * as PermissionRequest from "./PermissionRequest.ts"
import { evaluate, evaluateIn, type Rule } from "./PermissionRule.ts"
import * as Wildcard from "../foundation/Wildcard.ts"

export * from "./permissionErrors.ts"
export * from "./PermissionRequest.ts"
export * from "./PermissionRule.ts"

/**
 * What the user's answer can end a call with. `DeniedError` isn't among them, as it comes from the
 * rules before anyone is asked.
 */
type Refusal = RejectedError | CorrectedError

export interface Interface {
  /** Returns when the call may run. */
  readonly ask: (input: PermissionRequest.AskInput) => Effect.Effect<void, Refusal | DeniedError>
  /** A rejection concerns everything that the session asks for at this moment. */
  readonly reply: (input: PermissionRequest.ReplyInput) => Effect.Effect<void, NotFoundError>
  /** What waits for an answer in the current directory, the oldest first. */
  readonly list: () => Effect.Effect<ReadonlyArray<PermissionRequest.Request>>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Permission") {}

/**
 * A call that waits. `info` is what lists and events show; the call itself waits on `answer`
 * alone.
 */
interface Entry {
  readonly info: PermissionRequest.Request
  readonly answer: Deferred.Deferred<void, Refusal>
}

interface State {
  /**
   * A Map keeps the order of insertion, which gives `list` the oldest first.
   */
  readonly pending: Map<PermissionRequest.ID, Entry>
  /** What the user always allows, until the instance ends. */
  readonly approved: Array<Rule>
}

const open = Effect.acquireRelease(
  Effect.sync((): State => ({ pending: new Map(), approved: [] })),
  ({ pending }) =>
    Effect.gen(function* () {
      // Copied before the map is cleared, and cleared before the calls wake up, so none of them is
      // still listed once it ends with a rejection.
      const entries = [...pending.values()]
      pending.clear()
      for (const { answer } of entries) yield* Deferred.fail(answer, new RejectedError())
    }),
)

/**
 * Looks at the user's approvals alone, not at the rules of the call. A pattern that no approval
 * covers isn't allowed.
 */
const isApproved = ({ approved }: State, permission: string, pattern: string) =>
  evaluate(permission, pattern, approved).action === "allow"

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    const state = yield* InstanceState.make(() => Effect.withSpan(open, "Permission.state"))

    /** What the user always allows answers a question. It never overrules a rule that forbids. */
    const needsAnswer = Effect.fnUntraced(function* (
      current: State,
      { permission, ruleset }: PermissionRequest.AskInput,
      pattern: string,
    ) {
      const root = projectRoot(yield* InstanceState.context)
      const rule = evaluateIn(root, permission, pattern, ruleset)
      yield* Effect.logInfo("evaluated", { permission, pattern, rule })
      // This failure ends the whole `ask` while the patterns are still being judged, so no request
      // has been stored or announced.
      if (rule.action === "deny") {
        // Names all rules for this permission, not just the one that decided.
        return yield* new DeniedError({
          ruleset: ruleset.filter((each) => Wildcard.match(permission, each.permission)),
        })
      }
      return rule.action === "ask" && !isApproved(current, permission, pattern)
    })

    /** The call goes on, or ends, even if nobody could be told. */
    const settle = Effect.fnUntraced(function* (
      { pending }: State,
      { info: { id, sessionID }, answer }: Entry,
      reply: PermissionRequest.Reply,
      result: Effect.Effect<void, Refusal> = Effect.void,
    ) {
      // Whoever removes the entry settles it. A later attempt stops here, so no request is
      // announced as answered twice.
      if (!pending.delete(id)) return
      // Listeners are told first, and `ensuring` completes the answer even when publishing fails.
      // In plain sequence, a failing listener would leave the call waiting.
      yield* Effect.ensuring(
        events.publish(PermissionRequest.Replied, { sessionID, requestID: id, reply }),
        Deferred.complete(answer, result),
      )
    })

    return Service.of({
      ask: Effect.fn("Permission.ask")(function* (input) {
        const current = yield* InstanceState.get(state)
        // Each pattern is judged on its own; those that rules or approvals already allow drop out.
        // One question is enough to make the call wait.
        const questions = yield* Effect.filter(input.patterns, (pattern) => needsAnswer(current, input, pattern))
        if (questions.length === 0) return

        // The rules are taken out, so neither the list nor the event carries them. The request
        // keeps all its patterns, also those that needed no answer.
        const { id = PermissionRequest.ID.ascending(), ruleset: _, ...question } = input
        const { permission, patterns } = question
        yield* Effect.logInfo("asking", { id, permission, patterns })
        const entry: Entry = { info: { id, ...question }, answer: yield* Deferred.make<void, Refusal>() }
        // The entry is stored before the event goes out, so a listener that replies at once finds
        // it. When the call ends in any way, interruption included, the entry is removed. The
        // comparison spares a newer entry that has the same id.
        yield* Effect.suspend(() => {
          current.pending.set(id, entry)
          return events.publish(PermissionRequest.Asked, entry.info)
        }).pipe(
          Effect.andThen(Deferred.await(entry.answer)),
          Effect.ensuring(Effect.sync(() => current.pending.get(id) === entry && current.pending.delete(id))),
        )
      }),
      reply: Effect.fn("Permission.reply")(function* ({ requestID, reply, message }) {
        // The whole reply is uninterruptible, so a rejection can't stop halfway through the
        // session's requests.
        const current = yield* InstanceState.get(state)
        const entry = current.pending.get(requestID)
        if (!entry) return yield* new NotFoundError({ requestID })
        const { sessionID, permission, always } = entry.info
        // A function, because it has to read the map after `settle` has removed the answered
        // entry.
        const others = () => [...current.pending.values()].filter(({ info }) => info.sessionID === sessionID)

        if (reply === "reject") {
          yield* settle(
            current,
            entry,
            reply,
            message ? new CorrectedError({ feedback: message }) : new RejectedError(),
          )
          // The user's feedback was about one call; the others end with a plain rejection.
          for (const other of others()) yield* settle(current, other, reply, new RejectedError())
          return
        }
        if (reply === "always") {
          // Stores the patterns offered in `always`, not those asked for: a request for `ls -la`
          // that offers `ls *` approves `ls *`. This has to come before the check of the other
          // requests below, which reads `approved`.
          current.approved.push(...always.map((pattern): Rule => ({ permission, pattern, action: "allow" })))
        }
        yield* settle(current, entry, reply)
        if (reply === "once") return
        // Of the session's other requests, those go on whose patterns are all approved by now.
        // With `ls *` approved, `ls` and `ls src` pass, while `ls` and `rm a` keep waiting.
        const answered = others().filter(({ info }) =>
          info.patterns.every((pattern) => isApproved(current, info.permission, pattern)),
        )
        for (const other of answered) yield* settle(current, other, reply)
      }, Effect.uninterruptible),
      list: Effect.fn("Permission.list")(() =>
        InstanceState.use(state, ({ pending }) => Array.from(pending.values(), ({ info }) => info)),
      ),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [EventV2Bridge.node] })

export const use = serviceUse(Service)
