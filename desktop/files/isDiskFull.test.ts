/*
 * Checks that a full disk is recognised by its message, directly or through wrapped errors, and
 * that nothing else is.
 */
import { expect, it } from "vitest"
import { isDiskFull } from "./isDiskFull.ts"

/**
 * The wrappers below have messages that match nothing, so only the search through `cause` and
 * `errors` finds it.
 */
const full = new Error("database or disk is full")

it.each([
  ["a file that Node couldn't write", new Error("ENOSPC: no space left on device, write"), true],
  ["Python, in what another program makes of it", new Error("It failed: [Errno 28] No space left on device"), true],
  ["a cause", new Error("The deck can't be saved", { cause: full }), true],
  ["one of several failures", new AggregateError([new Error("It is held"), full]), true],
  ["any other failure", new Error("EACCES: permission denied, open"), false],
  ["nothing", undefined, false],
])("hears of a full disk from %s: %s", (_, failure, expected) => expect(isDiskFull(failure)).toBe(expected))
