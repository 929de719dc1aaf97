/**
 * A model server for tests, on this machine only. It speaks as providers do, and says what a script makes of the
 * conversation that it receives, so it answers sessions that run side by side, resume or start over.
 */
import { EventEmitter, once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { json } from "node:stream/consumers"
import { type Answer, contextOverflow, refuse, type Script } from "./answers.ts"
import { type Conversation, describe } from "./conversation.ts"
import { playAnswer, tokens } from "./playAnswer.ts"
import { chatCompletions } from "./protocols/chatCompletions.ts"
import { messages } from "./protocols/messages.ts"
import type { Protocol } from "./protocols/Protocol.ts"
import { responses } from "./protocols/responses.ts"

const protocols: ReadonlyArray<Protocol> = [chatCompletions, messages, responses]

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

const keyOf = ({ headers }: IncomingMessage) => headers["x-api-key"] ?? headers.authorization?.replace(/^Bearer /i, "")

const sendJson = (response: ServerResponse, status: number, document: object) =>
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(document))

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

  const receive = async (protocol: Protocol, request: IncomingMessage, response: ServerResponse) => {
    const body: any = await json(request)
    const asked = protocol.read(body)
    const question = JSON.stringify([body.model, asked])
    const attempt = (attempts.get(question) ?? 0) + 1
    attempts.set(question, attempt)
    const outcome = once(response, "close").then(() => (response.writableEnded ? "answered" : "abandoned"))
    const received = {
      ...asked,
      ...describe(asked),
      attempt,
      model: body.model,
      headers: request.headers,
      body,
      outcome,
    }
    requests.push(received)
    news.emit("request")
    await playAnswer(protocol, received, await answerTo(scripts[received.purpose], received, options.context), response)
  }

  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url ?? "/", "http://localhost")
    const protocol = protocols.find(({ path }) => pathname.endsWith(path))
    const refusal = (protocol ?? chatCompletions).refusal
    if (key !== undefined && keyOf(request) !== key) sendJson(response, 401, refusal(refuse(401)))
    else if (pathname.endsWith("/models")) sendJson(response, 200, listModels(models))
    else if (!protocol) sendJson(response, 404, refusal(refuse(404, { message: `Unknown address ${pathname}.` })))
    else {
      receive(protocol, request, response).catch((failure: unknown) => {
        console.error(failure)
        if (response.headersSent) response.destroy()
        else sendJson(response, 400, refusal(refuse(400, { message: `The script failed: ${failure}` })))
      })
    }
  })
  server.listen(port, "127.0.0.1")
  await once(server, "listening")

  const close = async () => {
    const closed = once(server, "close")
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
