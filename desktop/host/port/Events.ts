export type Unsubscribe = () => void

/** A thing that reports what happens to it. `Map` names each event and the values its listeners receive. */
export interface Events<Map> {
  on<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): Unsubscribe
  once<Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>): Unsubscribe
}

export type Listener<Values> = Values extends readonly unknown[] ? (...values: Values) => void : never
