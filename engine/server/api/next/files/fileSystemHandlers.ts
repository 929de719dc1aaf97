import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as FileSystem from "../../../../file/FileSystem.ts"
import { InvalidRequestError } from "../../../answer/apiErrors.ts"
import { answerHere, here } from "../../../instance/RequestPlace.ts"
import { pathOf } from "../../../requestAddress.ts"
import { ServerApi } from "../ServerApi.ts"

const prefix = "/api/fs/read/"

/** Agents write pages too. Their scripts mustn't speak to the engine in the user's name. */
const headers = { "content-security-policy": "sandbox", "x-content-type-options": "nosniff" }

export const fileSystemHandlers = HttpApiBuilder.group(ServerApi, "server.fs", (handlers) =>
  handlers
    .handleRaw(
      "fs.read",
      Effect.fn("FileSystemHttpApi.read")(
        function* ({ request }) {
          const path = yield* Effect.sync(() => decodeURIComponent(pathOf(request.url).slice(prefix.length)))
          const { content, mime } = yield* here(FileSystem.node, FileSystem.use.read({ path }))
          return HttpServerResponse.uint8Array(content, { contentType: mime, headers })
        },
        Effect.mapError(({ message }) => new InvalidRequestError({ message })),
      ),
    )
    .handleAll({
      "fs.list": Effect.fn("FileSystemHttpApi.list")(({ query: { path } }) =>
        answerHere(FileSystem.node, FileSystem.use.list({ path })),
      ),
      "fs.find": Effect.fn("FileSystemHttpApi.find")(({ query: { query, type, limit } }) =>
        answerHere(FileSystem.node, FileSystem.use.find({ query, type, limit })),
      ),
    }),
)
