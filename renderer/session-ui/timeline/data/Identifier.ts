/*
 * Makes prefixed identifiers such as "msg_…", or checks the prefix of one that is given. Both
 * directions go through generateID and share one body maker, so its counter runs across all kinds.
 */
import { createIdentifierBody, secureBytes } from "./createIdentifierBody.ts"

const prefixes = {
  session: "ses",
  message: "msg",
  permission: "per",
  user: "usr",
  part: "prt",
  pty: "pty",
} as const

export type IdentifierKind = keyof typeof prefixes

/**
 * The source is chosen on each call, so identifiers can also be made where the Web Crypto API is
 * absent.
 */
const getRandomBytes = (count: number) =>
  typeof globalThis.crypto?.getRandomValues === "function"
    ? secureBytes(count)
    : Uint8Array.from({ length: count }, () => Math.floor(Math.random() * 256))

const body = createIdentifierBody(getRandomBytes)

const generateID = (kind: IdentifierKind, isDescending: boolean, given?: string) => {
  const prefix = prefixes[kind]
  // An empty text counts as not given.
  if (!given) return `${prefix}_${body(isDescending)}`
  if (!given.startsWith(prefix)) throw new Error(`ID ${given} does not start with ${prefix}`)
  return given
}

/** Identifiers as the engine makes them. One that is given is only checked for its kind. */
export const Identifier = {
  ascending: (kind: IdentifierKind, given?: string): string => generateID(kind, false, given),
  /** The newest sorts first. */
  descending: (kind: IdentifierKind, given?: string): string => generateID(kind, true, given),
}
