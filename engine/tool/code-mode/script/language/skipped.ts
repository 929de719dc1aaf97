import { Reference } from "../value/Value.ts"

class Skipped extends Reference {}

/** What the rest of an optional chain gets once something in it was missing. It never leaves the chain. */
export const skipped = new Skipped()
