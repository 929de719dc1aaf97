/** Encryption with a key that only the system's keychain holds for this user. There is no weaker substitute. */
export interface Encryption {
  /** Whether the machine has a keychain that can be used now. Without it, encrypting and decrypting fail. */
  available(): boolean
  encrypt(text: string): Uint8Array
  /** Fails for bytes that were changed, or encrypted on another machine or by another user. */
  decrypt(bytes: Uint8Array): string
}
