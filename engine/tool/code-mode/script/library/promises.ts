import { caughtErrorValue } from "../value/ErrorValue.ts"
import { InterpreterRuntimeError, ProgramThrow } from "../value/errors.ts"
import { spreadItems } from "../value/spreadItems.ts"
import { type Args, Callable, dataOf, Namespace, ScriptPromise, type Value } from "../value/Value.ts"

export interface Settling {
  /** Waits for the value, or fails as the call does. */
  readonly settle: (promise: ScriptPromise) => Value
  /** From now on, somebody waits for them: their failures don't go unnoticed. */
  readonly observe: (promises: ReadonlyArray<ScriptPromise>) => void
  /** Waits for the first of them, which may have settled long ago, and cancels the others. */
  readonly race: (promises: ReadonlyArray<ScriptPromise>) => ScriptPromise
}

const asPromise = (value: Value) => (value instanceof ScriptPromise ? value : new ScriptPromise({ value }))

const promisesOf = ([value]: Args, name: string): ReadonlyArray<ScriptPromise> => {
  const items = spreadItems(value)
  if (!items)
    throw new InterpreterRuntimeError(
      `Promise.${name} expects an array of promises or plain values (e.g. Promise.${name}(items.map((item) => tools.ns.tool(item)))).`,
    )
  return Array.from(items, asPromise)
}

const outcomeOf = (settle: () => Value): Value => {
  try {
    return dataOf([
      ["status", "fulfilled"],
      ["value", settle()],
    ])
  } catch (error) {
    return dataOf([
      ["status", "rejected"],
      ["reason", caughtErrorValue(error)],
    ])
  }
}

/** The namespace `Promise`. Its functions wait themselves and give what they have waited for. */
export const promiseNamespace = ({ settle, observe, race }: Settling): Namespace => {
  const observed = (args: Args, name: string) => {
    const promises = promisesOf(args, name)
    observe(promises)
    return promises
  }
  const statics: Readonly<Record<string, (args: Args) => Value>> = {
    all: (args) => observed(args, "all").map(settle),
    allSettled: (args) => observed(args, "allSettled").map((promise) => outcomeOf(() => settle(promise))),
    race: (args) => {
      const promises = observed(args, "race")
      if (promises.length === 0)
        throw new InterpreterRuntimeError("Promise.race([]) would never settle; provide at least one promise or value.")
      return settle(race(promises))
    },
    resolve: ([value]) => asPromise(value),
    reject: ([value]) => new ScriptPromise({ error: new ProgramThrow(value) }),
  }
  return new Namespace("Promise", (key) => {
    const call = Object.hasOwn(statics, key) ? statics[key] : undefined
    if (call) return new Callable(call)
    throw new InterpreterRuntimeError(
      `Promise.${key} is not available in RivuZidi. Available: Promise.all, Promise.allSettled, Promise.race, Promise.resolve, and Promise.reject; consume promises with await.`,
    )
  })
}
