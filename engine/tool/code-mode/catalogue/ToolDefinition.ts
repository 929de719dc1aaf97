/** A tool that scripts can call, and how it is called. */
import type { Effect } from "effect"
import type { ToolError } from "../ToolError.ts"
import type { JsonSchema, ToolSignature } from "../messages.ts"
import { toTypeScript } from "./toTypeScript.ts"

export interface CallContext {
  /** For what the user needs time for: the script isn't to blame for it. */
  readonly untimed: <A, E>(work: Effect.Effect<A, E>) => Effect.Effect<A, E>
}

export interface ToolDefinition extends ToolSignature {
  readonly description: string
  readonly run: (input: unknown, call: CallContext) => Effect.Effect<unknown, ToolError>
}

export const dottedName = ({ path }: Pick<ToolSignature, "path">): string => path.join(".")

/** The tool as a script names it. */
export const toolExpression = ({ path }: Pick<ToolSignature, "path">): string =>
  `tools${path.map((name) => (/^[A-Za-z_$][\w$]*$/.test(name) ? `.${name}` : `[${JSON.stringify(name)}]`)).join("")}`

const resultType = (output: JsonSchema | undefined, pretty: boolean) =>
  output ? toTypeScript(output, pretty) : "unknown"

/** On one line, or with all that its schemas say. */
export const signatureOf = (tool: ToolSignature, pretty = false): string =>
  `${toolExpression(tool)}(input: ${toTypeScript(tool.input, pretty)}): Promise<${resultType(tool.output, pretty)}>`
