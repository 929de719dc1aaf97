import type { TextPartInput } from "../../session/record/Part.ts"

/** What the engine adds to the user's words. */
export const note = (text: string): TextPartInput => ({ type: "text", text, synthetic: true })

/** Files stand in a message as if the model had read them itself. */
export const readCall = (args: object): TextPartInput =>
  note(`Called the Read tool with the following input: ${JSON.stringify(args)}`)
