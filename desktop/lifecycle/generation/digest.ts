import { sha256 } from "../../files/sha256.ts"

/** Tells whether the inputs of a step are still those that it was planned with. */
export const digestOf = (inputs: unknown): string => sha256(JSON.stringify(inputs))
