import type { Events, Listener, Unsubscribe } from "./port/Events.ts"

type AnyListener = (...values: readonly unknown[]) => void

/** The sending side of `Events`. Listeners are called in the order in which they came. */
export class Emitter<Map> implements Events<Map> {
  readonly #listeners = new globalThis.Map<keyof Map, Set<AnyListener>>()

  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): Unsubscribe {
    // A wrapper of its own, so that a listener that was added twice is called twice and leaves one at a time.
    const entry: AnyListener = (...values) => (listener as AnyListener)(...values)
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(entry))
    return () => void listeners.delete(entry)
  }

  once<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): Unsubscribe {
    const first: AnyListener = (...values) => {
      leave()
      ;(listener as AnyListener)(...values)
    }
    const leave = this.on(event, first as unknown as Listener<Map[Name]>)
    return leave
  }

  emit<Name extends keyof Map>(event: Name, ...values: Map[Name] extends readonly unknown[] ? Map[Name] : never): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener(...values)
  }
}
