import { expect, it } from "vitest"
import { systemLanguages } from "./systemLanguages.ts"

it.each([
  [{ LANG: "zh_CN.UTF-8" }, ["zh-CN"]],
  [{ LANG: "en_US.UTF-8", LC_MESSAGES: "zh_TW", LANGUAGE: "" }, ["zh-TW"]],
  [{ LANG: "en_US.UTF-8", LC_MESSAGES: "de_DE", LC_ALL: "ca_ES.UTF-8@valencia" }, ["ca-ES"]],
  [{ LANG: "de_DE.UTF-8", LANGUAGE: "zh_CN:de:en" }, ["zh-CN", "de", "en", "de-DE"]],
  [{ LANG: "C.UTF-8", LANGUAGE: "zh_CN" }, []],
  [{ LC_ALL: "POSIX", LANG: "zh_CN" }, []],
  [{}, []],
])("%j means %j", (env, languages) => {
  expect(systemLanguages(env, "linux")).toEqual(languages)
})
