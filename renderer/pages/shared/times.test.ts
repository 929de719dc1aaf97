import { afterEach, expect, test, vi } from "vitest"
import { formatMoment } from "./times.ts"

afterEach(() => void vi.useRealTimers())

test.each([
  ["2026-11-17T08:05:00", "08:05"],
  ["2026-11-16T23:59:00", "16 Nov, 23:59"],
  ["2025-11-17T08:05:00", "17 Nov 2025"],
])("a moment says as much of its day as today doesn't: %s", (moment, text) => {
  vi.useFakeTimers({ now: new Date("2026-11-17T14:32:00") })
  expect(formatMoment(moment, "en-GB")).toBe(text)
})
