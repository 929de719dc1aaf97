/** How the functions of the library lie on their values and namespaces. */
import { boundedData } from "../value/copy.ts"
import { InterpreterRuntimeError } from "../value/errors.ts"
import { type Args, Callable, Callback, type Members, Namespace, type Value } from "../value/Value.ts"

/** The functions on values of one kind. They also get their own name, for what they have to say. */
export type Methods<Receiver> = Readonly<Record<string, (receiver: Receiver, args: Args, name: string) => Value | void>>

/** A method that is read from a value stays with it. */
export const methodOf = <Receiver>(
  methods: Methods<Receiver>,
  receiver: Receiver,
  name: string | number,
): Callable | undefined => {
  const method = Object.hasOwn(methods, name) ? methods[name] : undefined
  return method && new Callable((args) => method(receiver, args, String(name)) as Value)
}

export const unavailable = (name: string) => new InterpreterRuntimeError(`${name} is not available in RivuZidi.`)

/** Whether there is such a function shows when it is called. */
export const memberOf = (namespace: string, members: Members, key: string): Value => {
  const member = Object.hasOwn(members, key) ? members[key] : undefined
  if (typeof member === "number") return member
  const name = `${namespace}.${key}`
  return new Callable((args) => {
    if (!member) throw unavailable(name)
    return boundedData(member(args), `${name} result`)
  })
}

export const namespace = (name: string, members: Members = {}): Namespace =>
  new Namespace(name, (key) => memberOf(name, members, key))

export const requireCallback = (value: Value, label: string): Callback => {
  if (value instanceof Callback) return value
  throw new InterpreterRuntimeError(`${label} expects a function callback.`)
}

/** The constants of one of the host's objects. */
export const constantsOf = (host: object): Members =>
  Object.fromEntries(
    Object.getOwnPropertyNames(host)
      .filter((name) => /^[A-Z][A-Z\d_]*$/.test(name))
      .map((name) => [name, (host as Record<string, number>)[name] ?? NaN]),
  )
