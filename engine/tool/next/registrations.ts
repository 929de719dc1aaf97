import { isValidName, type Tool } from "./RunnerTool.ts"

export type Tools = Readonly<Record<string, Tool>>

/** Each registration is another one, also of the same tool. */
export interface Registration {
  readonly tool: Tool
}

export type Registrations = ReadonlyMap<string, Registration>

/** All of them, or none. */
export const registrationsOf = (tools: Tools): Registrations => {
  const wrong = Object.keys(tools).find((name) => !isValidName(name))
  if (wrong !== undefined) throw new Error(`Invalid tool name: ${JSON.stringify(wrong)}`)
  return new Map(Object.entries(tools).map(([name, tool]) => [name, { tool }]))
}
