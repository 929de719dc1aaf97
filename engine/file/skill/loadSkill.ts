import { Effect, Option, Schema } from "effect"
import { FrontmatterError } from "../../config/ConfigErrorV1.ts"
import * as ConfigMarkdown from "../../config/ConfigMarkdown.ts"
import { NamedError } from "../../foundation/error/NamedError.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { SessionError } from "../../foundation/sessionError.ts"

const decode = Schema.decodeUnknownOption(
  Schema.Struct({ name: Schema.String, description: Schema.optional(Schema.String) }),
)

const report = Effect.fnUntraced(function* (path: string, error: unknown) {
  const events = yield* EventV2Bridge.Service
  const message = FrontmatterError.isInstance(error) ? error.data.message : `Failed to parse skill ${path}`
  yield* events.publish(SessionError, { error: new NamedError.Unknown({ message }).toObject() })
  yield* Effect.logError("failed to load skill", { skill: path, error })
})

/** What a `SKILL.md` says. Clients are told of one that can't be read; a file that means something else is left alone. */
export const loadSkill = Effect.fnUntraced(
  function* (path: string) {
    const { data, content } = yield* Effect.tryPromise(() => ConfigMarkdown.parse(path))
    return Option.getOrUndefined(Option.map(decode(data), (skill) => ({ ...skill, location: path, content })))
  },
  (effect, path) => effect.pipe(Effect.catch(({ cause }) => Effect.as(report(path, cause), undefined))),
)
