import { expect, it } from "vitest"
import { readLocalized } from "./localizedText.ts"

const name = { name: "plain", name_zh: "中文", name_zh_tw: "繁體", name_en: "English", name_ja: "日本語" }

it.each([
  ["zh-TW", name, "繁體"],
  ["zh-Hans-CN", name, "中文"],
  ["ja-JP", name, "日本語"],
  ["fr", name, "English"],
  ["en", { ...name, name_en: " " }, "plain"],
  ["en", { name_zh_tw: "繁體", name_ja: "日本語" }, "日本語"],
  ["en", { name: "" }, undefined],
])("readers of %s find %j", (language, record, text) => {
  expect(readLocalized(record, "name", language)).toBe(text)
})
