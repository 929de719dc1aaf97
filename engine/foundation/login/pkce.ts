/** Proves to a provider that the code of a login comes back to where the login began. */
import { createHash, randomBytes } from "node:crypto"

export interface PKCE {
  readonly verifier: string
  /** The digest of the verifier, by the method "S256". */
  readonly challenge: string
}

export const base64UrlEncode = (bytes: Uint8Array): string => Buffer.from(bytes).toString("base64url")

export const generatePKCE = (): PKCE => {
  const verifier = base64UrlEncode(randomBytes(32))
  return { verifier, challenge: base64UrlEncode(createHash("sha256").update(verifier).digest()) }
}

/** Nobody can guess it. */
export const generateState = (): string => randomBytes(32).toString("hex")
