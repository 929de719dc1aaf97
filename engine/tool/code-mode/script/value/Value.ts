/** What a script can hold. No object or function of the host is among it. */

export type Value = undefined | null | boolean | number | string | Array<Value> | Data | Reference

export type Args = ReadonlyArray<Value>

/** An object as scripts make them. */
export interface Data {
  [key: string]: Value
}

/** Everything that isn't plain data. Scripts find no properties there but those that the language gives it. */
export abstract class Reference {
  declare readonly isReference: true
}

/** A date, a collection and the like: around an object of the host, which the script never sees. */
export abstract class SandboxValue<Host = unknown> extends Reference {
  readonly host: Host

  constructor(host: Host) {
    super()
    this.host = host
  }
}

export class SandboxDate extends SandboxValue<Date> {}

export class SandboxRegExp extends SandboxValue<RegExp> {}

export class SandboxMap extends SandboxValue<Map<Value, Value>> {}

export class SandboxSet extends SandboxValue<Set<Value>> {}

export class SandboxURLSearchParams extends SandboxValue<URLSearchParams> {}

export class SandboxURL extends SandboxValue<URL> {
  readonly searchParams: SandboxURLSearchParams

  constructor(host: URL) {
    super(host)
    this.searchParams = new SandboxURLSearchParams(host.searchParams)
  }
}

export class Callable extends Reference {
  readonly call: (args: Args) => Value

  constructor(call: (args: Args) => Value) {
    super()
    this.call = call
  }
}

/** What built-in functions accept as a callback. */
export class Callback extends Callable {}

export class ScriptFunction extends Callback {}

/** `Number`, `encodeURI` and the like. */
export class Converter extends Callback {
  readonly name: string
  readonly members: Members

  constructor(name: string, call: (args: Args) => Value, members: Members = {}) {
    super(call)
    this.name = name
    this.members = members
  }
}

export class ErrorConstructor extends Callable {
  readonly name: string

  constructor(name: string, call: (args: Args) => Value) {
    super(call)
    this.name = name
  }
}

/** Functions, which get the arguments of a call, and constants. */
export type Members = Readonly<Record<string, number | ((args: Args) => Value)>>

/** `Math`, `Promise` and the like. */
export class Namespace extends Reference {
  readonly name: string
  readonly read: (key: string) => Value

  constructor(name: string, read: (key: string) => Value) {
    super()
    this.name = name
    this.read = read
  }
}

/** A place under `tools`. Whether a tool is there shows when it is called. */
export class ToolReference extends Reference {
  readonly path: ReadonlyArray<string>

  constructor(path: ReadonlyArray<string>) {
    super()
    this.path = path
  }
}

export type Outcome = { readonly value: Value } | { readonly error: unknown }

/** A tool call that may still run, or what `Promise.resolve` and `Promise.reject` give. */
export class ScriptPromise extends Reference {
  outcome: Outcome | undefined

  constructor(outcome?: Outcome) {
    super()
    this.outcome = outcome
  }
}

const Plain = function () {} as unknown as new () => Data
Plain.prototype = Object.freeze(Object.create(null))

/** Its prototype is empty, so whatever a script finds there is its own. V8 keeps such objects fast, unlike those without any. */
export const emptyData = (): Data => new Plain()

/** Keys of the host's objects by which a script could leave its place. */
const blocked: ReadonlySet<unknown> = new Set(["__proto__", "constructor", "prototype"])

export const isBlockedMember = (key: unknown): boolean => blocked.has(key)

export const dataOf = (entries: Iterable<readonly [string, Value]>): Data => {
  const data = emptyData()
  for (const [key, value] of entries) data[key] = value
  return data
}

export const isData = (value: Value): value is Data =>
  typeof value === "object" && value !== null && !Array.isArray(value) && !(value instanceof Reference)
