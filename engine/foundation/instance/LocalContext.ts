/** Values that follow callbacks, promises and timers, for code that runs outside effects. */
import { AsyncLocalStorage } from "node:async_hooks"

export class NotFound extends Error {
  constructor(context: string) {
    super(`No context found for ${context}`)
    this.name = context
  }
}

export interface LocalContext<A> {
  /** The value of the surrounding `provide`. Throws `NotFound` outside of any. */
  readonly use: () => A
  readonly provide: <B>(value: A, fn: () => B) => B
}

export const create = <A>(name: string): LocalContext<A> => {
  const storage = new AsyncLocalStorage<{ readonly value: A }>()
  return {
    use: () => {
      const store = storage.getStore()
      if (!store) throw new NotFound(name)
      return store.value
    },
    provide: (value, fn) => storage.run({ value }, fn),
  }
}
