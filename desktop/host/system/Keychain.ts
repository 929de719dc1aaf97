import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto"
import { createRequire } from "node:module"
import type { Encryption } from "../port/Encryption.ts"

const require = createRequire(import.meta.url)

const version = 1
const keyLength = 32
const vectorLength = 12
const tagLength = 16

/**
 * One random key lives in the system's keychain. Texts are sealed with it, so that their length is not bound by what
 * the keychain takes.
 */
export const keychainEncryption = (service: string): Encryption => {
  let key: Buffer | undefined
  // Asked again until it succeeds: a keychain may be locked at first.
  return encryptionWith(() => (key ??= readKey(service)))
}

const readKey = (service: string): Buffer | undefined => {
  try {
    const { Entry } = require("@napi-rs/keyring") as typeof import("@napi-rs/keyring")
    // By default the package falls back to the kernel's keyring, which forgets everything with the next restart.
    const entry = new Entry(service, "master-key", { linux: { store: "secret-service" } })
    if (!entry.getPassword()) entry.setPassword(randomBytes(keyLength).toString("base64"))
    const key = Buffer.from(entry.getPassword() ?? "", "base64")
    return key.length === keyLength ? key : undefined
  } catch {
    return undefined
  }
}

/** Sealed texts: one byte for the version, the vector, the tag, the encrypted text. */
export const encryptionWith = (key: () => Buffer | undefined): Encryption => {
  const requireKey = () => {
    const found = key()
    if (!found) throw new Error("The system has no keychain that can be used")
    return found
  }
  return {
    available: () => key() !== undefined,
    encrypt(text) {
      const vector = randomBytes(vectorLength)
      const cipher = createCipheriv("aes-256-gcm", requireKey(), vector)
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()])
      return Buffer.concat([Uint8Array.of(version), vector, cipher.getAuthTag(), sealed])
    },
    decrypt(bytes) {
      const data = Buffer.from(bytes)
      if (data[0] !== version) throw new Error("These bytes were not encrypted here")
      const tagStart = 1 + vectorLength
      const textStart = tagStart + tagLength
      const cipher = createDecipheriv("aes-256-gcm", requireKey(), data.subarray(1, tagStart), {
        authTagLength: tagLength,
      })
      cipher.setAuthTag(data.subarray(tagStart, textStart))
      return Buffer.concat([cipher.update(data.subarray(textStart)), cipher.final()]).toString("utf8")
    },
  }
}
