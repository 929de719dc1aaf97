/** The tools of a script: finds them, checks what goes to them and what comes back, and keeps the promises of their answers. */
import { type ExecutionLimits, MAX_INPUT_BYTES, MAX_SHOWN_INPUT } from "../limits.ts"
import type { Start, ToolSignature, ToScript } from "../messages.ts"
import type { Tools } from "./language/evaluate.ts"
import type { Settling } from "./library/promises.ts"
import type { Link } from "./Link.ts"
import { schemaProblem } from "./schemaProblem.ts"
import { copyIn, copyOut } from "./value/copy.ts"
import { InterpreterRuntimeError, ToolRuntimeError } from "./value/errors.ts"
import { normalizeError } from "./value/normalizeError.ts"
import { type Args, isBlockedMember, type Outcome, ScriptPromise } from "./value/Value.ts"

type Path = ReadonlyArray<string>

const wayToFind = "Use tools.$rivuzidi.search({ query }) to find available described tools."

const unknownNamespace = (path: Path) =>
  new ToolRuntimeError("UnknownTool", `Unknown tool namespace '${path.join(".")}'.`, [
    "Object.keys(tools) lists the available namespaces; tools.$rivuzidi.search({ query }) finds described tools.",
  ])

const unknownTool = (path: Path) =>
  new ToolRuntimeError("UnknownTool", `Unknown tool '${path.join(".")}'.`, [wayToFind])

const interrupted = () =>
  new InterpreterRuntimeError("This tool call was interrupted because another value settled a Promise.race first.")

interface Call {
  readonly tool: ToolSignature
  readonly promise: ScriptPromise
  /** Of its arguments, in bytes. */
  readonly size: number
}

export class ToolCalls implements Tools, Settling {
  private readonly link: Link
  private readonly limits: ExecutionLimits
  private readonly namespaces = new Map<string, Map<string, ToolSignature>>()
  private readonly calls: Array<Call> = []
  /** Nobody has waited for these yet. */
  private readonly unobserved = new Set<ScriptPromise>()
  private heard = 0
  /** Bytes of arguments that the engine keeps until it has answered. */
  private unanswered = 0

  constructor(link: Link, { tools, limits }: Start) {
    this.link = link
    this.limits = limits
    for (const tool of tools) {
      const [namespace, name] = tool.path
      const siblings = this.namespaces.get(namespace) ?? new Map<string, ToolSignature>()
      this.namespaces.set(namespace, siblings.set(name, tool))
    }
  }

  readonly keys = (path: Path): Path => {
    const [namespace, name, ...others] = path
    if (namespace === undefined) return [...this.namespaces.keys()]
    const tools = this.namespaces.get(namespace)
    if (!tools || path.some(isBlockedMember)) throw unknownNamespace(path)
    if (name === undefined) return [...tools.keys()]
    if (!tools.has(name) || others.length > 0) throw unknownNamespace(path)
    return []
  }

  readonly call = (path: Path, args: Args): ScriptPromise => {
    const promise = new ScriptPromise()
    this.unobserved.add(promise)
    try {
      this.begin(path, args, promise)
    } catch (error) {
      promise.outcome = { error }
    }
    return promise
  }

  readonly observe = (promises: ReadonlyArray<ScriptPromise>): void => {
    for (const promise of promises) this.unobserved.delete(promise)
  }

  readonly settle = (promise: ScriptPromise) => {
    this.unobserved.delete(promise)
    const outcome = this.outcomeOf(promise)
    if ("error" in outcome) throw outcome.error
    return outcome.value
  }

  readonly race = (promises: ReadonlyArray<ScriptPromise>): ScriptPromise => {
    const settled = () => promises.find(({ outcome }) => outcome)
    // Some answers may have come while the script was at work.
    if (!promises[0]?.outcome) {
      this.link.tell({ type: "ping" })
      while (this.hear().type !== "ping");
    }
    while (!settled()) this.hear()
    const winner = settled()!
    for (const [index, { promise }] of this.calls.entries()) {
      if (promise.outcome || !promises.includes(promise)) continue
      this.link.tell({ type: "cancel", index })
      this.outcomeOf(promise)
    }
    return winner
  }

  /** Waits for all calls. Failures of those that the script has left to themselves must not go unnoticed. */
  readonly finish = (): void => {
    for (const promise of this.unobserved) {
      const outcome = this.outcomeOf(promise)
      if (!("error" in outcome)) continue
      const { kind } = normalizeError(outcome.error)
      throw new InterpreterRuntimeError(
        `Unhandled rejection from an un-awaited tool call: ${(outcome.error as Error).message}`,
        {
          kind,
          suggestions: [
            "Await tool calls - `const result = await tools.ns.tool(...)` - so failures can be caught and handled.",
          ],
        },
      )
    }
    for (const { promise } of this.calls) this.outcomeOf(promise)
  }

  private begin(path: Path, args: Args, promise: ScriptPromise) {
    const name = path.join(".")
    const inputs = args.map((value) => copyOut(copyIn(value, `Arguments for tool '${name}'`)))
    const tool = this.find(path)
    if (inputs.length !== 1)
      throw new ToolRuntimeError("InvalidToolInput", `Tool '${name}' expects exactly one input object.`)
    const input = inputs[0] ?? (inputs[0] === null ? null : {})
    const text = this.requireValid(tool, name, input)
    const size = Buffer.byteLength(text)
    const { maxToolCalls } = this.limits
    if (this.calls.length >= maxToolCalls)
      throw new ToolRuntimeError("ToolCallLimitExceeded", `Execution exceeded its tool-call limit of ${maxToolCalls}.`)
    while (this.unanswered + size > MAX_INPUT_BYTES) this.hear()
    this.unanswered += size
    const index = this.calls.push({ tool, promise, size }) - 1
    const beginning = text.length > MAX_SHOWN_INPUT && { beginning: text.slice(0, MAX_SHOWN_INPUT) }
    this.link.tell({ type: "call", index, path: tool.path, input, ...beginning })
  }

  private find(path: Path): ToolSignature {
    const [namespace = "", name, ...others] = path
    const tools = path.some(isBlockedMember) ? undefined : this.namespaces.get(namespace)
    if (tools && name === undefined)
      throw new ToolRuntimeError("UnknownTool", `Tool '${path.join(".")}' is not callable.`)
    const tool = tools?.get(name ?? "")
    if (!tool || others.length > 0) throw unknownTool(path)
    return tool
  }

  /** Gives the input as JSON. */
  private requireValid({ input: schema }: ToolSignature, name: string, input: unknown): string {
    const problem = schemaProblem(schema, input)
    if (problem !== undefined)
      throw new ToolRuntimeError("InvalidToolInput", `Invalid input for tool '${name}': ${problem}`)
    const text = JSON.stringify(input)
    const size = Buffer.byteLength(text)
    if (size > MAX_INPUT_BYTES)
      throw new ToolRuntimeError(
        "InvalidToolInput",
        `Invalid input for tool '${name}': it is ${size} bytes long, and at most ${MAX_INPUT_BYTES} can be sent.`,
      )
    return text
  }

  private outcomeOf(promise: ScriptPromise): Outcome {
    while (!promise.outcome) this.hear()
    return promise.outcome
  }

  private hear(): ToScript {
    this.link.tell({ type: "waiting", heard: this.heard })
    const message = this.link.hear() as ToScript
    this.heard += 1
    if (message.type === "ping") return message
    const call = this.calls[message.index]!
    // A call may be cancelled while its answer is on the way.
    if (call.promise.outcome) return message
    this.unanswered -= call.size
    call.promise.outcome = this.read(message, call)
    return message
  }

  private read(message: Exclude<ToScript, { type: "ping" }>, { tool }: Call): Outcome {
    if (message.type === "cancelled") return { error: interrupted() }
    if (message.type === "failure")
      return { error: new ToolRuntimeError(message.failure.kind, message.failure.message) }
    const name = tool.path.join(".")
    try {
      if (tool.output && schemaProblem(tool.output, message.value) !== undefined) throw new Error("Not as promised")
      return { value: copyIn(message.value, `Result from tool '${name}'`) }
    } catch {
      this.link.tell({ type: "refused", index: message.index })
      return { error: new ToolRuntimeError("InvalidToolOutput", `Invalid output from tool '${name}'.`) }
    }
  }
}
