import type { Part } from "../../session/record/Part.ts"

/** So many identical calls in a row look like a model that doesn't get on. */
export const DOOM_LOOP_THRESHOLD = 3

/** Whether an answer ends with nothing but this call, again and again. */
export const isRepeatedCall = (parts: ReadonlyArray<Part>, tool: string, input: object): boolean => {
  const last = parts.slice(-DOOM_LOOP_THRESHOLD)
  return (
    last.length === DOOM_LOOP_THRESHOLD &&
    last.every(
      (part) =>
        part.type === "tool" &&
        part.tool === tool &&
        part.state.status !== "pending" &&
        JSON.stringify(part.state.input) === JSON.stringify(input),
    )
  )
}
