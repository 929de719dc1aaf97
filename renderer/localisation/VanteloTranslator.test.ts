// @vitest-environment node
import { expect, it, vi } from "vitest"
import { createVanteloTranslator, type TranslationKey } from "./VanteloTranslator.ts"

it.each([
  ["收起侧栏", ["zh", "zht", "zh-CN", "ZH-hk"]],
  ["Collapse sidebar", ["en-US", "", "ja", "br"]],
])("answers %s to %s", (text, locales) => {
  for (const locale of locales) expect(createVanteloTranslator(locale)("shell.sidebar.collapse")).toBe(text)
})

it("reports a key without a text and still answers", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {})
  expect(createVanteloTranslator("en")("no.such.key" as TranslationKey)).toBe("Text unavailable")
  expect(warn).toHaveBeenCalledExactlyOnceWith("Missing Vantelo translation", "no.such.key")
  warn.mockRestore()
})
