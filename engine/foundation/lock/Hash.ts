import { createHash } from "node:crypto"

const digest = (algorithm: string) => (text: string) => createHash(algorithm).update(text, "utf8").digest("hex")

/** A short name for a text, such as a lock's directory: 40 hexadecimal digits. No protection against forgery. */
export const fast = digest("sha1")

/** 64 hexadecimal digits, for checking that content is what it claims to be. */
export const sha256 = digest("sha256")
