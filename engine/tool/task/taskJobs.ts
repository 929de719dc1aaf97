/** The work of other agents as jobs, which the caller waits for or hears of later. */
import { Effect } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as ContextBridge from "../../foundation/instance/ContextBridge.ts"
import { AbortedError } from "../../foundation/MessageError.ts"
import * as KeyedMutex from "../../foundation/lock/KeyedMutex.ts"
import * as BackgroundJob from "../../session/BackgroundJob.ts"
import type { WithParts } from "../../session/record/Message.ts"
import * as Session from "../../session/Session.ts"
import type { PromptInput, PromptOperations } from "../PromptOperations.ts"
import { Refusal } from "../Refusal.ts"
import type * as Tool from "../Tool.ts"
import { BACKGROUND_STARTED, BACKGROUND_UPDATED, renderOutput } from "./taskOutput.ts"

export interface Task {
  readonly description: string
  /** Where the other agent works. */
  readonly sessionID: SessionID
  readonly request: Omit<PromptInput, "sessionID" | "messageID">
  readonly operations: PromptOperations
  readonly context: Tool.Context
  /** The variant of the caller's model. */
  readonly variant: string | undefined
  readonly metadata: Readonly<Record<string, unknown>>
  readonly isBackground: boolean
}

/** An answer that broke off is no result. */
const resultOf = ({ info, parts }: WithParts) => {
  const error = info.role === "assistant" ? info.error : undefined
  if (AbortedError.isInstance(error)) return Effect.interrupt
  if (error) return new Refusal({ message: errorMessage(error) })
  return Effect.succeed(parts.findLast((part) => part.type === "text")?.text ?? "")
}

const inBackground = ({ metadata, sessionID }: Task) => ({ ...metadata, background: true, jobId: sessionID })

const stillRunning = (task: Task, summary: string, text: string): Tool.Result => ({
  title: task.description,
  metadata: inBackground(task),
  output: renderOutput({ sessionID: task.sessionID, state: "running", summary, text }),
})

export const taskJobs = Effect.gen(function* () {
  const jobs = yield* BackgroundJob.Service
  const sessions = yield* Session.Service
  const scope = yield* Effect.scope
  const launching = KeyedMutex.makeUnsafe<SessionID>()

  const work = Effect.fn("TaskTool.runTask")(function* ({ sessionID, request, operations }: Task) {
    const prompt = operations.prompt({ ...request, sessionID, messageID: MessageID.ascending() })
    return yield* resultOf(yield* Effect.onInterrupt(prompt, () => operations.cancel(sessionID)))
  })

  /** Goes on with the caller's conversation, as if the user had told it. */
  const tell = Effect.fn("TaskTool.injectBackgroundResult")(function* (
    { context, description, operations, sessionID, variant }: Task,
    state: "completed" | "error",
    text: string,
  ) {
    const caller = yield* sessions.get(context.sessionID)
    const summary = `Background task ${state === "error" ? "failed" : "completed"}: ${description}`
    yield* operations.prompt({
      sessionID: caller.id,
      agent: caller.agent ?? context.agent,
      variant,
      parts: [{ type: "text", text: renderOutput({ sessionID, state, summary, text }), synthetic: true }],
    })
  })

  const tellWhenDone = (task: Task) =>
    jobs.wait({ id: task.sessionID }).pipe(
      Effect.flatMap(({ info }) => {
        if (info?.status === "completed") return tell(task, "completed", info.output ?? "")
        return info?.status === "error" ? tell(task, "error", info.error ?? "") : Effect.void
      }),
      Effect.withSpan("TaskTool.notifyBackgroundResult"),
      Effect.ignoreCause,
      Effect.forkIn(scope),
    )

  /** False when the agent works already: then it does this next. */
  const launch = (task: Task) =>
    launching.withLock(task.sessionID)(
      Effect.gen(function* () {
        const { sessionID: id, description: title, metadata, context } = task
        if (yield* jobs.extend({ id, run: work(task) })) return false
        const onPromote = Effect.andThen(context.metadata({ metadata: inBackground(task) }), tellWhenDone(task))
        yield* jobs.start({
          id,
          type: "task",
          title,
          metadata,
          run: work(task),
          onPromote: ContextBridge.attach(onPromote),
        })
        return true
      }),
    )

  const ended = Effect.fnUntraced(function* (task: Task, job: BackgroundJob.Info | undefined) {
    const { description: title, sessionID, metadata } = task
    if (job?.status === "error") return yield* new Refusal({ message: job.error || "Task failed" })
    if (job?.status === "cancelled") return yield* new Refusal({ message: "Task cancelled" })
    return { title, metadata, output: renderOutput({ sessionID, state: "completed", text: job?.output ?? "" }) }
  })

  /** Returns sooner if the job is moved to the background. */
  const awaited = Effect.fnUntraced(function* (task: Task) {
    const { sessionID: id, operations, context } = task
    const { fork } = yield* ContextBridge.make()
    const stop = () => void fork(operations.cancel(id))
    const job = yield* Effect.acquireUseRelease(
      Effect.sync(() => {
        context.abort.addEventListener("abort", stop)
        if (context.abort.aborted) stop()
      }),
      () =>
        Effect.raceFirst(
          Effect.map(jobs.wait({ id }), ({ info }) => info),
          jobs.waitForPromotion(id),
        ).pipe(Effect.onInterrupt(() => Effect.andThen(operations.cancel(id), jobs.cancel(id)))),
      () => Effect.sync(() => context.abort.removeEventListener("abort", stop)),
    )
    return job?.metadata?.["background"] === true
      ? stillRunning(task, "Background task started", BACKGROUND_STARTED)
      : yield* ended(task, job)
  })

  return Effect.fnUntraced(function* (task: Task) {
    // The session may have been cancelled while the task was prepared.
    if (task.context.abort.aborted) return yield* new Refusal({ message: "Task cancelled" })
    if (!(yield* launch(task))) return stillRunning(task, "Background task updated", BACKGROUND_UPDATED)
    if (!task.isBackground) return yield* awaited(task)
    yield* tellWhenDone(task)
    return stillRunning(task, "Background task started", BACKGROUND_STARTED)
  })
})
