import { Effect } from "effect"
import { HttpClient } from "effect/http"
import { MAX_ATTACHMENT_BYTES } from "../../session/MessageV2.ts"
import type { FilePartInput } from "../../session/record/FilePart.ts"
import { readBody } from "../../tool/web/readBody.ts"
import { tooLarge } from "./requireSize.ts"

/** Puts the file itself in the place of its address, which may lead nowhere tomorrow. */
export const linkedFile = Effect.fnUntraced(
  function* (client: HttpClient.HttpClient, part: FilePartInput) {
    const response = yield* HttpClient.withScope(HttpClient.filterStatusOk(client)).get(part.url)
    const body = yield* Effect.catchTag(readBody(response, MAX_ATTACHMENT_BYTES), "BodyTooLarge", () => tooLarge(part))
    return { ...part, url: `data:${part.mime};base64,${body.toString("base64")}` }
  },
  Effect.scoped,
  Effect.timeout("30 seconds"),
)
