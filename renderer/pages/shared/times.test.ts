import { afterEach, expect, test, vi } from "vitest"
import { formatMoment, pageLocale } from "./times.ts"

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  document.documentElement.lang = ""
})

test.each([
  ["2026-11-17T08:05:00", "08:05"],
  ["2026-11-16T23:59:00", "16 Nov, 23:59"],
  ["2025-11-17T08:05:00", "17 Nov 2025"],
])("a moment says as much of its day as today doesn't: %s", (moment, text) => {
  vi.useFakeTimers({ now: new Date("2026-11-17T14:32:00") })
  expect(formatMoment(moment, "en-GB")).toBe(text)
})

test.each([
  ["en", ["de-DE", "en-GB", "en-US"], "en-GB"],
  ["zh-CN", ["en-US", "en"], "zh-CN"],
  ["", ["fr-FR"], "fr-FR"],
])("times on a page in %j, for somebody who reads %j, are told in %s", (lang, languages, locale) => {
  document.documentElement.lang = lang
  vi.spyOn(navigator, "languages", "get").mockReturnValue(languages)
  vi.spyOn(navigator, "language", "get").mockReturnValue(languages[0]!)
  expect(pageLocale()).toBe(locale)
})
