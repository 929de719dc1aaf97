/** Lets a request close the directory in which it runs, once its answer is out. */
import { Cause, Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import type * as InstanceStore from "../../project/InstanceStore.ts"

const marked = new WeakMap<object, Effect.Effect<void>>()

/** The current instance ends after this request's response. */
export const markInstanceForDisposal = Effect.fnUntraced(function* ({ dispose }: InstanceStore.Interface) {
  const instance = yield* InstanceState.context
  const { source } = yield* HttpServerRequest
  marked.set(source, dispose(instance))
})

/** Wraps the whole handling of a request, the sending of its response included. */
export const disposeMiddleware = <A, E, R>(handled: Effect.Effect<A, E, R>) =>
  Effect.flatMap(HttpServerRequest, ({ source }) =>
    Effect.ensuring(
      handled,
      Effect.suspend(() => {
        const disposal = marked.get(source)
        marked.delete(source)
        return disposal
          ? Effect.catchCause(disposal, (cause) =>
              Effect.logWarning("instance disposal failed", { cause: errorMessage(Cause.squash(cause)) }),
            )
          : Effect.void
      }),
    ),
  )
