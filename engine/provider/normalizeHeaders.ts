type Given = Headers | ReadonlyArray<readonly [string, string]> | Readonly<Record<string, string | null | undefined>>

/** A plain record with names in lower case. Of two equal names the later counts. */
export const normalizeHeaders = (headers?: Given): Readonly<Record<string, string>> => {
  const entries: Iterable<readonly [string, string | null | undefined]> =
    headers && Symbol.iterator in headers ? headers : Object.entries(headers ?? {})
  const present = Array.from(entries).flatMap(([name, value]) => (value == null ? [] : [[name.toLowerCase(), value]]))
  return Object.fromEntries(present)
}
