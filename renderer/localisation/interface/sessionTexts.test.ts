import { afterEach, expect, it, vi } from "vitest"
import { LOCALES } from "./locales.ts"
import { pluralCategory, pluralKey } from "./pluralCategory.ts"
import { resolveTemplate } from "./resolveTemplate.ts"
import { dict as english } from "./session/en.ts"
import { readStoredLocale, sessionTextsIn } from "./sessionTexts.ts"

afterEach(() => {
  localStorage.clear()
  vi.restoreAllMocks()
})

it("has every text of the session views in each language, with its placeholders", async () => {
  const placeholders = (text: string) => (text.match(/\{\{\w+\}\}/g) ?? []).toSorted()
  for (const locale of LOCALES) {
    const texts = await sessionTextsIn(locale)
    for (const [key, text] of Object.entries(english))
      expect([locale, key, placeholders(texts[key as keyof typeof texts])]).toEqual([locale, key, placeholders(text)])
  }
})

it.each([
  ['{"locale":"de"}', "de"],
  ['{"locale":"xx"}', "en"],
  ['{"locale":7}', undefined],
  ["not JSON", undefined],
  ["", undefined],
])("reads %j as the choice of %s", (stored, locale) => {
  localStorage.setItem("tessaret.global.dat:language", stored)
  expect(readStoredLocale()).toBe(locale)
})

it("fills placeholders, and empties those without a value", () => {
  expect(resolveTemplate("{{ count }} of {{total}}", { count: 3 })).toBe("3 of ")
  expect(resolveTemplate("{{count}}")).toBe("{{count}}")
})

it("knows the grammatical numbers of the language that a code stands for", () => {
  expect(["ru", "br", "zht"].map((locale) => pluralCategory(locale, 2))).toEqual(["few", "other", "other"])
  expect(pluralKey("files", pluralCategory("en", 1))).toBe("files.one")
})

it("keeps the rules of 32 languages, and forgets the oldest first", () => {
  const made = vi.spyOn(Intl, "PluralRules")
  const languages = Array.from({ length: 33 }, (_, index) => `en-x-${index}`)
  for (const language of languages) pluralCategory(language, 1)
  made.mockClear()
  pluralCategory(languages[1]!, 1)
  expect(made).not.toHaveBeenCalled()
  pluralCategory(languages[0]!, 1)
  expect(made).toHaveBeenCalledOnce()
})
