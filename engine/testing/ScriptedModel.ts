/**
 * A model server for tests, on this machine only. It speaks as providers do, and says what a script makes of the
 * conversation that it receives, so it answers sessions that run side by side, resume or start over.
 */
import { EventEmitter, once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { WebSocketServer } from "ws"
import { type Answer, contextOverflow, refuse, type Script } from "./answers.ts"
import { type Conversation, describe } from "./conversation.ts"
import { type Asking, httpLine } from "./httpLine.ts"
import type { Line } from "./Line.ts"
import { playAnswer, tokens } from "./playAnswer.ts"
import { chatCompletions } from "./protocols/chatCompletions.ts"
import { converse } from "./protocols/converse.ts"
import { generateContent } from "./protocols/generateContent.ts"
import { claimsAwsSignature, isSignedForAws } from "./protocols/isSignedForAws.ts"
import { messages } from "./protocols/messages.ts"
import type { Protocol } from "./protocols/Protocol.ts"
import { responses } from "./protocols/responses.ts"
import { socketLine } from "./socketLine.ts"

const protocols: ReadonlyArray<Protocol> = [chatCompletions, messages, responses, generateContent, converse]

/** Requests that are signed for AWS are signed with it, unless there is another key. */
export const AWS_SECRET = "secret"

export interface Options {
  /** What `/models` lists. Any model is answered. */
  readonly models?: ReadonlyArray<string>
  /** Requests with another key are refused. */
  readonly key?: string | undefined
  /** In tokens, of which four letters make one. A longer request is refused, as models do it. */
  readonly context?: number
  readonly port?: number
  /** These answer requests for a title and for a summary, which the script never sees. */
  readonly title?: Script
  readonly summary?: Script
}

export interface Received extends Conversation {
  /** Whether the client stayed until the answer was over. */
  readonly outcome: Promise<"answered" | "abandoned">
}

export interface ScriptedModel extends AsyncDisposable {
  /** For the settings of a provider. */
  readonly baseURL: string
  /** Everything that was asked, in order. */
  readonly requests: ReadonlyArray<Received>
  /** The first request that fits, as soon as it is there. */
  readonly received: (fits?: (request: Received) => boolean) => Promise<Received>
  readonly close: () => Promise<void>
}

const listWishes = ({ messages }: Conversation) => {
  const wishes = messages.filter(({ role, text }) => role === "user" && text !== "").slice(0, -1)
  return ["## Goal", ...wishes.map(({ text }) => `- ${text.slice(0, 500)}`)].join("\n")
}

const unscripted = refuse(400, { message: "The script has no answer to this conversation.", code: "unscripted" })

const answerTo = async (script: Script, conversation: Conversation, context = Infinity): Promise<Answer> => {
  if (tokens(JSON.stringify(conversation.body)) > context) return contextOverflow(context)
  const answer = typeof script === "function" ? script : script.find(([fits]) => fits(conversation))?.[1]
  if (answer === undefined) console.error(`${unscripted.message} It ends with: ${conversation.prompt.slice(0, 300)}`)
  return typeof answer === "function" ? answer(conversation) : (answer ?? unscripted)
}

const keyOf = ({ headers }: IncomingMessage) =>
  headers["x-api-key"] ?? headers["x-goog-api-key"] ?? headers.authorization?.replace(/^Bearer /i, "")

const pathOf = ({ url = "/" }: IncomingMessage) => new URL(url, "http://localhost").pathname

const askingOf = (protocol: Protocol, pathname: string, body: any): Asking => {
  const { model = body.model, stream = body.stream } = protocol.path.exec(decodeURIComponent(pathname))?.groups ?? {}
  return { protocol, model, body, isStream: Boolean(stream) }
}

const sendJson = (response: ServerResponse, status: number, document: object) =>
  void response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(document))

const listModels = (ids: ReadonlyArray<string>) => ({
  object: "list",
  data: ids.map((id) => ({ id, object: "model", created: 1_767_225_600, owned_by: "tests" })),
})

export const open = async (script: Script, options: Options = {}): Promise<ScriptedModel> => {
  const {
    models = ["scripted"],
    key,
    port = 0,
    title = () => "A scripted conversation",
    summary = listWishes,
  } = options
  const scripts = { turn: script, title, compaction: summary }
  const requests: Array<Received> = []
  const news = new EventEmitter().setMaxListeners(0)
  const attempts = new Map<string, number>()

  const receive = async ({ protocol, model, body }: Asking, headers: IncomingMessage["headers"], line: Line) => {
    const asked = protocol.read(body)
    const question = JSON.stringify([model, asked])
    const attempt = (attempts.get(question) ?? 0) + 1
    attempts.set(question, attempt)
    const received = { ...asked, ...describe(asked), attempt, model, headers, body, outcome: line.outcome }
    requests.push(received)
    news.emit("request")
    await playAnswer(received, await answerTo(scripts[received.purpose], received, options.context), line)
  }

  const answer = async (protocol: Protocol, request: IncomingMessage, response: ServerResponse) => {
    const body = await text(request)
    const isForged = claimsAwsSignature(request) && !isSignedForAws(request, body, key ?? AWS_SECRET)
    if (isForged) return sendJson(response, 403, { message: "The request signature does not match." })
    const asking = askingOf(protocol, pathOf(request), JSON.parse(body))
    await receive(asking, request.headers, httpLine(asking, response))
  }

  const server = createServer((request, response) => {
    const pathname = pathOf(request)
    const protocol = protocols.find(({ path }) => path.test(pathname))
    const refusal = (protocol ?? chatCompletions).refusal
    if (key !== undefined && !claimsAwsSignature(request) && keyOf(request) !== key)
      sendJson(response, 401, refusal(refuse(401)))
    else if (pathname.endsWith("/models")) sendJson(response, 200, listModels(models))
    else if (!protocol) sendJson(response, 404, refusal(refuse(404, { message: `Unknown address ${pathname}.` })))
    else {
      answer(protocol, request, response).catch((failure: unknown) => {
        console.error(failure)
        if (response.headersSent) response.destroy()
        else sendJson(response, 400, refusal(refuse(400, { message: `The script failed: ${failure}` })))
      })
    }
  })

  /** Each message is a request, and comes after the answer to the one before. */
  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ req }: { readonly req: IncomingMessage }) =>
      responses.path.test(pathOf(req)) && (key === undefined || keyOf(req) === key),
  })
  sockets.on("connection", (socket, { headers }) => {
    socket.on("message", (message) => {
      const asking = askingOf(responses, "", JSON.parse(String(message)))
      receive(asking, headers, socketLine(asking, socket)).catch((failure: unknown) => {
        console.error(failure)
        socket.terminate()
      })
    })
  })
  server.listen(port, "127.0.0.1")
  await once(server, "listening")

  const close = async () => {
    const closed = once(server, "close")
    for (const socket of sockets.clients) socket.terminate()
    server.close()
    server.closeAllConnections()
    await closed
  }
  return {
    baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    received: async (fits = () => true) => {
      for (;;) {
        const found = requests.find(fits)
        if (found) return found
        await once(news, "request")
      }
    },
    close,
    [Symbol.asyncDispose]: close,
  }
}
