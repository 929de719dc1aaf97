/** Where a page of a list ends, as a text that only the list itself can read. */
import { Effect, Schema } from "effect"
import { InvalidCursorError } from "../../answer/apiErrors.ts"

export const invalidCursor = new InvalidCursorError({ message: "Invalid cursor" })

export const cursorOf = <A, I>(schema: Schema.Codec<A, I>) => {
  const text = Schema.StringFromBase64Url.pipe(Schema.decodeTo(Schema.fromJsonString(schema)))
  const decode = Schema.decodeUnknownEffect(text)
  return {
    make: Schema.encodeSync(text),
    parse: (cursor: string) => Effect.mapError(decode(cursor), () => invalidCursor),
  }
}

/** The cursors of a page. An empty one has none: whoever gets it has met everything. */
export const cursorsAround = <A>(
  items: ReadonlyArray<A>,
  cursor: (item: A, direction: "previous" | "next") => string,
): { readonly previous?: string; readonly next?: string } => {
  const [first] = items
  const last = items.at(-1)
  return first === undefined || last === undefined
    ? {}
    : { previous: cursor(first, "previous"), next: cursor(last, "next") }
}

const { String } = Schema

export const Cursors = Schema.Struct({ previous: Schema.optional(String), next: Schema.optional(String) })
