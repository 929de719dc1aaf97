/*
 * Puts tool calls to the permission service, answers them as a user would, and checks which go on,
 * which are refused and which keep waiting. A waiting call would block its test, so `asking` runs
 * it in a child fiber and hands back the request's id and its later outcome. `reply` settles a
 * request by that id, and `pending` shows what is left. Each test body runs in `inDirectory`,
 * since the service keeps requests and approvals apart for each directory.
 */
import { assert, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber } from "effect"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import * as Permission from "./Permission.ts"
import { inDirectory, withEvents } from "./testing/inDirectory.ts"

const { ask, reply, list } = Permission.use

const [session, other] = [SessionID.make("ses_1"), SessionID.make("ses_2")]

/**
 * Without rules a pattern is neither allowed nor forbidden, so by default a request with patterns
 * leads to a question.
 */
const request = (patterns: ReadonlyArray<string>, changes: Partial<Permission.AskInput> = {}): Permission.AskInput => ({
  sessionID: session,
  permission: "bash",
  patterns,
  always: [],
  metadata: {},
  ruleset: [],
  ...changes,
})

const bash = (pattern: string, action: Permission.Action) => ({ permission: "bash", pattern, action })

const outcomeOf = (exit: Exit.Exit<void, Error>) =>
  Exit.isSuccess(exit) ? "allowed" : (Cause.squash(exit.cause) as Error).message

/**
 * Joins the patterns of a request: `["ls", "rm a"]` shows as `ls,rm a`.
 */
const pending = Effect.map(list(), (requests) => requests.map(({ patterns }) => patterns.join()))

/** Asks, and goes on while the request waits for its answer. */
const asking = Effect.fnUntraced(function* (...given: Parameters<typeof request>) {
  // Makes sure that the directory's state is there before the child fiber needs it.
  yield* pending
  // `startImmediately` lets the child run until it has to wait, so its request is already listed
  // on the next line. `Effect.exit` makes a refusal a plain value, which `outcomeOf` turns into
  // text.
  const fiber = yield* Effect.forkChild(Effect.exit(ask(request(...given))), { startImmediately: true })
  const id = (yield* list()).at(-1)?.id ?? assert.fail("nothing waits")
  return { id, fiber, outcome: Effect.map(Fiber.join(fiber), outcomeOf) }
})

const rejected = "The user rejected permission to use this specific tool call."

layer(withEvents([Permission.node]))("a tool call", (it) => {
  it.effect("runs at once where rules allow all of it", () =>
    Effect.gen(function* () {
      yield* ask(request(["ls", "pwd"], { ruleset: [bash("*", "allow")] }))
      // No patterns, no question: this passes even without a rule.
      yield* ask(request([]))
    }).pipe(inDirectory),
  )

  it.effect("is refused where a rule forbids some of it, and nobody is asked about the rest", () =>
    Effect.gen(function* () {
      // The rule for `edit` is there to show that the error names only the rules of the permission
      // asked for. No rule covers `ls`, yet the call must fail at once; a question about it would
      // leave the test waiting.
      const ruleset = [bash("rm *", "deny"), { permission: "edit", pattern: "*", action: "deny" as const }]
      const { message } = yield* Effect.flip(ask(request(["ls", "rm a"], { ruleset })))
      assert.match(message, /relevant rules \[\{"permission":"bash","pattern":"rm \*","action":"deny"\}\]$/)
    }).pipe(inDirectory),
  )

  it.effect("waits for the user otherwise, who answers once", () =>
    Effect.gen(function* () {
      const { id, outcome } = yield* asking(["ls"])
      assert.deepStrictEqual(yield* list(), [
        { id, sessionID: session, permission: "bash", patterns: ["ls"], always: [], metadata: {} },
      ])
      yield* reply({ requestID: id, reply: "once" })
      assert.strictEqual(yield* outcome, "allowed")
      // The first answer has removed the request, so a second one finds nothing.
      const error = yield* Effect.flip(reply({ requestID: id, reply: "reject" }))
      assert.strictEqual(error.requestID, id)
      // "once" leaves no approval behind: `asking` fails the test unless the same pattern waits
      // again.
      yield* asking(["ls"])
    }).pipe(inDirectory),
  )

  it.effect("ends when the user rejects it, with all that its session waits for", () =>
    Effect.gen(function* () {
      const replies: Array<string> = []
      const stop = yield* EventV2Bridge.use.listen(({ type, data }) =>
        Effect.sync(() => type === Permission.Replied.type && replies.push(data.requestID)),
      )
      const calls = [yield* asking(["a"]), yield* asking(["b"]), yield* asking(["c"])]
      yield* asking(["d"], { sessionID: other })
      // The middle one is rejected, so that requests both older and newer than it have to follow.
      // Only this one carries the feedback.
      yield* reply({ requestID: calls[1]!.id, reply: "reject", message: "Use git" })
      assert.deepStrictEqual(yield* Effect.forEach(calls, ({ outcome }) => outcome), [
        rejected,
        `${rejected.slice(0, -1)} with the following feedback: Use git`,
        rejected,
      ])
      // The rejected request is announced before the others, so the order differs from that of
      // `calls`.
      assert.sameMembers(
        replies,
        calls.map(({ id }) => id),
      )
      assert.deepStrictEqual(yield* pending, ["d"])
      yield* stop
    }).pipe(inDirectory),
  )

  it.effect("needs no answer again once the user always allows it, in every session of the directory", () =>
    Effect.gen(function* () {
      const first = yield* asking(["ls -la"], { always: ["ls *"] })
      // Goes on without an answer of its own, as `ls *` covers both patterns, the bare `ls`
      // included.
      const same = yield* asking(["ls", "ls src"])
      // These two keep waiting: here `rm a` isn't covered, and the next one asks for another
      // permission.
      yield* asking(["ls", "rm a"])
      yield* asking(["ls"], { permission: "read" })
      yield* reply({ requestID: first.id, reply: "always" })
      assert.strictEqual(yield* same.outcome, "allowed")
      assert.deepStrictEqual(yield* pending, ["ls,rm a", "ls"])
      // Would wait forever if the approval counted for the first session alone.
      yield* ask(request(["ls docs"], { sessionID: other }))
      // In another directory the approval doesn't count: `asking` needs the request to wait.
      yield* inDirectory(asking(["ls"]))
    }).pipe(inDirectory),
  )

  it.effect("stays forbidden whatever the user always allows", () =>
    Effect.gen(function* () {
      const { id } = yield* asking(["ls"], { always: ["*"] })
      yield* reply({ requestID: id, reply: "always" })
      yield* Effect.flip(ask(request(["rm a"], { ruleset: [bash("*", "allow"), bash("rm *", "deny")] })))
    }).pipe(inDirectory),
  )

  it.effect("asks no longer when it was interrupted or its instance ends", () =>
    Effect.gen(function* () {
      const [interrupted, left] = [yield* asking(["a"]), yield* asking(["b"])]
      yield* Fiber.interrupt(interrupted.fiber)
      assert.deepStrictEqual(yield* pending, ["b"])
      const { directory } = (yield* InstanceRef)!
      yield* Effect.promise(() => disposeInstance(directory))
      // The end of the instance reaches a waiting call as a plain rejection.
      assert.strictEqual(yield* left.outcome, rejected)
      assert.deepStrictEqual(yield* pending, [])
    }).pipe(inDirectory),
  )

  it.effect("goes on although a listener of the answer fails", () =>
    Effect.gen(function* () {
      const { id, outcome } = yield* asking(["ls"])
      const stop = yield* EventV2Bridge.use.listen(() => Effect.die("deaf"))
      // What becomes of the reply itself doesn't matter here, only that the call goes on.
      yield* Effect.exit(reply({ requestID: id, reply: "once" }))
      yield* stop
      assert.strictEqual(yield* outcome, "allowed")
    }).pipe(inDirectory),
  )
})
