/*
 * Runs `onceReleased` with its real pauses on a change that fails a chosen number of times.
 */
import { describe, expect, it } from "vitest"
import { onceReleased } from "./onceReleased.ts"

/** A change of a file that fails the given number of times. */
const failing = (times: number, code: string) => {
  const change = { attempts: 0 }
  const attempt = () => {
    // Counts before comparing: with 3, attempts one to three throw and the fourth returns.
    if (++change.attempts <= times) throw Object.assign(new Error("rename failed"), { code })
    return "renamed"
  }
  return { change, attempt }
}

describe("a file that another program holds", () => {
  it.each(["EBUSY", "EPERM"])("is changed once it is released, after %s", (code) => {
    expect(onceReleased(failing(3, code).attempt)).toBe("renamed")
  })

  it("is given up after a while", () => {
    // Seven pauses, 635 ms together, pass before the eighth attempt's failure gets out.
    expect(() => onceReleased(failing(Infinity, "EBUSY").attempt)).toThrow("rename failed")
  })

  it("has nothing to do with other failures, which are told at once", () => {
    const { change, attempt } = failing(1, "ENOSPC")
    expect(() => onceReleased(attempt)).toThrow("rename failed")
    // A second attempt would have succeeded, so the count shows there was none.
    expect(change.attempts).toBe(1)
  })
})
