/*
 * Turns a script's answer into calls on a `Line`. A refusal goes out in place of an answer;
 * anything else becomes a list of steps. Usage and finish reason are worked out from the whole
 * list beforehand, because `open` already takes them. Then the steps run in order, and a cut, a
 * failure or a client that leaves stops them before the regular end.
 */
import { setTimeout as pause } from "node:timers/promises"
import type { Answer, Content, Refusal, Step } from "./answers.ts"
import type { Conversation } from "./conversation.ts"
import type { Line } from "./Line.ts"
import type { Ending } from "./protocols/Protocol.ts"

const isRefusal = (answer: Answer): answer is Refusal =>
  typeof answer === "object" && "type" in answer && answer.type === "refusal"

const stepsOf = (answer: Exclude<Answer, Refusal>): ReadonlyArray<Step> => {
  // An array has no `type`, which tells a list from a lone step.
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
  // Given numbers replace the estimates, and later steps win: `usage({ input: 120, cached: 100 })`
  // leaves output and reasoning estimated.
  for (const step of steps) if (step.type === "usage") Object.assign(usage, step.usage)
  const chosen = steps.findLast((step) => step.type === "finish")?.reason
  return { usage, finish: chosen ?? (contents.some(({ type }) => type === "call") ? "tool-calls" : "stop") }
}

/** Gives the answer step by step, until it is over or the client has left. */
export const playAnswer = async (conversation: Conversation, answer: Answer, line: Line): Promise<void> => {
  if (isRefusal(answer)) return line.refuse(answer)
  const steps = stepsOf(answer)
  const output = line.open(endingOf(steps, conversation))
  let isOver = false
  const over = line.outcome.then(() => {
    isOver = true
  })
  for (const step of steps) {
    // The race lets a wait that never settles, such as `silence()`, finish when the client leaves;
    // otherwise this function would hang.
    if (step.type === "wait") await Promise.race([step.until, over])
    if (isOver) return
    if (step.type === "cut") {
      // A broken connection can swallow what the client has not read yet.
      if (line.hasBegun()) await pause(200)
      return line.cut(step.how)
    }
    if (step.type === "failure") return output.fail(step.refusal)
    // Usage and finish steps yield no content here, since `endingOf` has already read them.
    asContent(step).forEach(output.content)
  }
  output.end()
}
