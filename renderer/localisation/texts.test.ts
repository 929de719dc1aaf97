// @vitest-environment node
import { DESKTOP_NATIVE_ENGLISH, DESKTOP_NATIVE_KEYS } from "@vantelo/contracts/desktopNativeTexts"
import { expect, it } from "vitest"
import { en, type TranslationKey } from "./en.ts"
import { fillText } from "./fillText.ts"
import { createDesktopNativeBundle } from "./interface/createDesktopNativeBundle.ts"
import { LOCALES } from "./interface/locales.ts"
import { nativeTexts } from "./interface/native/index.ts"
import { zhCN } from "./zhCN.ts"

const placeholders = (text: string) => (text.match(/\{+\w+\}+/g) ?? []).toSorted()

it("fills each placeholder once, and takes values as they are", () => {
  expect(fillText("{count} of {total}, {count}", { count: 3, total: "$& {count}" })).toBe("3 of $& {count}, {count}")
  expect(fillText("Saved as {file}", {})).toBe("Saved as {file}")
})

it("has the same placeholders in both languages of the product", () => {
  for (const key of Object.keys(en) as TranslationKey[])
    expect([key, placeholders(zhCN[key])]).toEqual([key, placeholders(en[key])])
})

it.each(LOCALES)(
  "has every native text in %s, with its placeholders, in a bundle that the main process takes",
  async (locale) => {
    const texts = await nativeTexts[locale]()
    for (const key of DESKTOP_NATIVE_KEYS) {
      expect(texts[key].trim()).not.toBe("")
      expect([key, placeholders(texts[key])]).toEqual([key, placeholders(DESKTOP_NATIVE_ENGLISH[key])])
    }
    const bundle = createDesktopNativeBundle(locale, (key) => texts[key])
    expect(Buffer.byteLength(JSON.stringify(bundle))).toBeLessThanOrEqual(65_536)
  },
)
