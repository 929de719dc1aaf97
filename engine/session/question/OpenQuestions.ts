/** The questions that wait for the user, each with the caller that waits for its answers. */
import { Deferred, Effect } from "effect"
import type { Answers } from "./questionRecords.ts"

interface Announcements<Request, Rejection> {
  readonly asked: (request: Request) => Effect.Effect<unknown>
  readonly replied: (request: Request, answers: Answers) => Effect.Effect<unknown>
  readonly rejected: (request: Request) => Effect.Effect<unknown>
  readonly rejection: () => Rejection
}

export interface OpenQuestions<Request, Rejection> {
  /** Gives the answers as they come. */
  readonly ask: (request: Request) => Effect.Effect<Answers, Rejection>
  /** False when no such question waits. */
  readonly reply: (id: string, answers: Answers) => Effect.Effect<boolean>
  readonly reject: (id: string) => Effect.Effect<boolean>
  /** The oldest first. */
  readonly list: () => ReadonlyArray<Request>
}

/** When the scope ends, all of them are rejected. */
export const make = <Request extends { readonly id: string }, Rejection>({
  asked,
  replied,
  rejected,
  rejection,
}: Announcements<Request, Rejection>) => {
  const waiting = new Map<string, { readonly request: Request; readonly done: Deferred.Deferred<Answers, Rejection> }>()

  /** The caller goes on even if nobody could be told. */
  const settle = (
    id: string,
    announce: (request: Request) => Effect.Effect<unknown>,
    outcome: Effect.Effect<Answers, Rejection>,
  ) =>
    Effect.suspend(() => {
      const entry = waiting.get(id)
      if (!entry) return Effect.succeed(false)
      waiting.delete(id)
      return Effect.as(Effect.ensuring(announce(entry.request), Deferred.complete(entry.done, outcome)), true)
    }).pipe(Effect.uninterruptible)

  const refusal = Effect.failSync(rejection)

  const questions: OpenQuestions<Request, Rejection> = {
    ask: (request) =>
      Effect.uninterruptibleMask((restore) =>
        Effect.suspend(() => {
          const done = Deferred.makeUnsafe<Answers, Rejection>()
          waiting.set(request.id, { request, done })
          return Effect.andThen(asked(request), restore(Deferred.await(done)))
        }).pipe(Effect.ensuring(Effect.sync(() => waiting.delete(request.id)))),
      ),
    reply: (id, answers) => settle(id, (request) => replied(request, answers), Effect.succeed(answers)),
    reject: (id) => settle(id, rejected, refusal),
    list: () => Array.from(waiting.values(), ({ request }) => request),
  }

  const close = Effect.suspend(() => {
    const left = [...waiting.values()]
    waiting.clear()
    return Effect.forEach(left, ({ done }) => Deferred.complete(done, refusal), { discard: true })
  })
  return Effect.acquireRelease(Effect.succeed(questions), () => close)
}
