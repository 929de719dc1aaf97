import type { ServerResponse } from "node:http"
import { setTimeout as pause } from "node:timers/promises"
import type { Answer, Content, Cut, Refusal, Step } from "./answers.ts"
import type { Conversation } from "./conversation.ts"
import type { Ending, Protocol, StreamEvent } from "./protocols/Protocol.ts"

const isRefusal = (answer: Answer): answer is Refusal =>
  typeof answer === "object" && "type" in answer && answer.type === "refusal"

const stepsOf = (answer: Exclude<Answer, Refusal>): ReadonlyArray<Step> => {
  const given = typeof answer === "string" || "type" in answer ? [answer] : answer
  return given.map((step) => (typeof step === "string" ? { type: "text", text: step } : step))
}

const asContent = (step: Step): ReadonlyArray<Content> =>
  step.type === "text" || step.type === "reasoning" || step.type === "call" ? [step] : []

export const tokens = (text: string) => Math.ceil(text.length / 4)

const endingOf = (steps: ReadonlyArray<Step>, { body }: Conversation): Ending => {
  const contents = steps.flatMap(asContent)
  const lengthOf = (some: ReadonlyArray<Content>) =>
    tokens(some.map((content) => (content.type === "call" ? content.name + content.input : content.text)).join(""))
  const usage = {
    input: tokens(JSON.stringify(body)),
    output: lengthOf(contents),
    cached: 0,
    reasoning: lengthOf(contents.filter(({ type }) => type === "reasoning")),
  }
  for (const step of steps) if (step.type === "usage") Object.assign(usage, step.usage)
  const chosen = steps.findLast((step) => step.type === "finish")?.reason
  return { usage, finish: chosen ?? (contents.some(({ type }) => type === "call") ? "tool-calls" : "stop") }
}

const cuts: Readonly<Record<Cut, (response: ServerResponse) => void>> = {
  reset: (response) => {
    response.socket?.resetAndDestroy()
    response.end()
  },
  "hang-up": (response) => {
    response.socket?.destroy()
    response.end()
  },
  "mid-line": (response) => void response.end('data: {"id":"cut","obj'),
  early: (response) => void response.end(),
}

const frame = (event: StreamEvent | string) => {
  if (typeof event === "string") return `data: ${event}\n\n`
  return `${event.type ? `event: ${event.type}\n` : ""}data: ${JSON.stringify(event)}\n\n`
}

const sendRefusal = ({ refusal: documentOf }: Protocol, refusal: Refusal, response: ServerResponse) => {
  const type = refusal.body?.trimStart().startsWith("<") ? "text/html" : "application/json"
  response.writeHead(refusal.status, { "content-type": type, ...refusal.headers })
  response.end(refusal.body ?? JSON.stringify(documentOf(refusal)))
}

interface Output {
  readonly content: (content: Content) => void
  readonly end: () => void
  readonly fail: (refusal: Refusal) => void
}

const streamed = (protocol: Protocol, model: string, ending: Ending, response: ServerResponse): Output => {
  const writer = protocol.write(model, ending)
  const send = (events: ReadonlyArray<StreamEvent | string>) => {
    const all = response.headersSent ? events : [...writer.start(), ...events]
    response.write(all.map(frame).join(""))
  }
  response.setHeader("content-type", "text/event-stream")
  return {
    content: (content) => send(writer.content(content)),
    end: () => {
      send(writer.end())
      response.end()
    },
    fail: (refusal) => {
      send([protocol.refusal(refusal)])
      response.end()
    },
  }
}

const whole = (protocol: Protocol, model: string, ending: Ending, response: ServerResponse): Output => {
  const contents: Array<Content> = []
  response.setHeader("content-type", "application/json")
  return {
    content: (content) => void contents.push(content),
    fail: (refusal) => sendRefusal(protocol, refusal, response),
    end: () => void response.end(JSON.stringify(protocol.whole(model, contents, ending))),
  }
}

/** Sends the answer as the protocol writes it, in a stream if the client wants one. */
export const playAnswer = async (
  protocol: Protocol,
  conversation: Conversation,
  answer: Answer,
  response: ServerResponse,
): Promise<void> => {
  if (isRefusal(answer)) return sendRefusal(protocol, answer, response)
  const { body, model } = conversation
  const steps = stepsOf(answer)
  const output = (body.stream ? streamed : whole)(protocol, model, endingOf(steps, conversation), response)
  const left = new Promise<void>((resolve) => response.once("close", resolve))
  for (const step of steps) {
    if (step.type === "wait") await Promise.race([step.until, left])
    if (response.destroyed) return
    if (step.type === "cut") {
      // A broken connection can swallow what the client has not read yet.
      if (response.headersSent) await pause(200)
      return cuts[step.how](response)
    }
    if (step.type === "failure") return output.fail(step.refusal)
    asContent(step).forEach(output.content)
  }
  output.end()
}
