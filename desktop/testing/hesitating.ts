import { type Answer, silence } from "../../engine/testing/answers.ts"
import type { Conversation } from "../../engine/testing/conversation.ts"
import presentationScript from "./presentationScript.ts"

/** The tool that the agent is about to call, for slides with their number. */
const placeOf = (answer: ReturnType<typeof presentationScript>) => {
  if (typeof answer === "string") return ""
  const { pageNumber = "" } = JSON.parse(answer.input) as { readonly pageNumber?: number }
  return `${answer.name}${pageNumber}`
}

/** A model that makes presentations, but falls silent when it comes to one of the places, each time that it is named. */
export const hesitating = (...places: readonly string[]) => {
  const silences = places.map((place) => ({ place, ...Promise.withResolvers<void>() }))
  const left = new Set(silences)
  const script = (conversation: Conversation): Answer => {
    const answer = presentationScript(conversation)
    const next = [...left].find(({ place }) => place === placeOf(answer))
    if (!next) return answer
    left.delete(next)
    next.resolve()
    return silence()
  }
  return { script, silences: silences.map(({ promise }) => promise) }
}
