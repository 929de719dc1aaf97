import { unescape } from "node:querystring"
import { shortest } from "./spellingsOf.ts"

const secretName =
  /token|secret|passw|passphrase|credential|api_?key|authorization|cookie|(?:key|^pass|[_h]pass|_pat|_pwd|_auth)_?\d*$|^(?:access|refresh)$/i

/**
 * The secrets among named values, such as those of an environment: texts whose name says so, also within a JSON text or an
 * address, and the passwords of addresses.
 */
export const secretsIn = (values: object): readonly string[] =>
  Object.entries(values).flatMap(([name, value]) => secretsOf(name, value))

const secretsOf = (name: string, value: unknown): readonly string[] => {
  if (typeof value === "object" && value !== null) return secretsIn(value)
  if (typeof value !== "string") return []
  const named = secretName.test(name) ? [value, value.replace(/^(?:basic|bearer) +/i, "")] : []
  return [
    ...named.filter(({ length }) => length >= shortest),
    ...secretsIn(objectIn(value) ?? {}),
    ...secretsIn(Object.fromEntries(URL.parse(value)?.searchParams ?? [])),
    ...passwordIn(value),
  ]
}

const objectIn = (text: string): object | undefined => {
  if (!/^\s*[{[]/.test(text)) return undefined
  try {
    return JSON.parse(text) as object
  } catch {
    return undefined
  }
}

/** Some addresses have a token alone before the "@". */
const passwordIn = (address: string): readonly string[] => {
  const written = /^(?:[a-z][a-z\d+.-]*:\/\/[^/?#:@]*:|https?:\/\/)([^/?#]+)@/i.exec(address)?.[1]
  if (written === undefined) return []
  // A short one is found at its place in the address only.
  return [`:${written}@`, ...[written, unescape(written)].filter(({ length }) => length >= shortest)]
}
