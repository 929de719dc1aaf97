import { randomBytes } from "node:crypto"
import { expect, test } from "vitest"
import { encryptionWith } from "./Keychain.ts"

test("sealed texts open with the same key alone, and only unchanged", () => {
  const key = randomBytes(32)
  const sealed = encryptionWith(() => key).encrypt("clé ✓")
  expect(Buffer.from(sealed).includes("cl")).toBe(false)
  expect(encryptionWith(() => key).decrypt(sealed)).toBe("clé ✓")
  expect(() => encryptionWith(() => randomBytes(32)).decrypt(sealed)).toThrow()
  for (const position of [0, 5, 20, sealed.length - 1]) {
    const changed = Uint8Array.from(sealed, (byte, index) => (index === position ? byte ^ 1 : byte))
    expect(() => encryptionWith(() => key).decrypt(changed)).toThrow()
  }
})

test("without a keychain nothing is encrypted, and the caller is told", () => {
  const encryption = encryptionWith(() => undefined)
  expect(encryption.available()).toBe(false)
  expect(() => encryption.encrypt("text")).toThrow("The system has no keychain that can be used")
})
