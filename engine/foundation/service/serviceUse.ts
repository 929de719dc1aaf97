import { type Context, Effect } from "effect"

type Accessors<Id, Shape> = {
  readonly [
    Name in keyof Shape & string as Shape[Name] extends (...args: any) => Effect.Effect<any, any, any> ? Name : never
  ]: Shape[Name] extends (...args: infer Args) => Effect.Effect<infer A, infer E, infer R>
    ? (...args: Args) => Effect.Effect<A, E, R | Id>
    : never
}

type Operation = (...args: ReadonlyArray<unknown>) => Effect.Effect<unknown, unknown, unknown>

/**
 * The operations of a service as functions that look the service up when they run:
 * `yield* use.readJson(path)` in place of `const files = yield* Service; yield* files.readJson(path)`.
 */
export const serviceUse = <Id, Shape>(service: Context.Service<Id, Shape>): Accessors<Id, Shape> => {
  const accessors = new Map<string, Operation>()
  const accessor =
    (name: string): Operation =>
    (...args) =>
      service.use((shape) => {
        const operation = (shape as Readonly<Record<string, unknown>>)[name]
        return typeof operation === "function"
          ? (operation as Operation)(...args)
          : Effect.die(new Error(`Service method not found: ${name}`))
      })
  return new Proxy({} as Accessors<Id, Shape>, {
    get: (_, name) => {
      if (typeof name !== "string") return undefined
      const known = accessors.get(name) ?? accessor(name)
      accessors.set(name, known)
      return known
    },
  })
}
