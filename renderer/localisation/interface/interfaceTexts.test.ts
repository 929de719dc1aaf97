import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { detectLocale } from "./locales.ts"

const prefer = (languages: readonly string[], language = "") => {
  vi.spyOn(navigator, "languages", "get").mockReturnValue(languages)
  vi.spyOn(navigator, "language", "get").mockReturnValue(language)
}

beforeEach(() => {
  vi.resetModules()
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each([
  ["fr", ["fr-CA", "zh-TW"]],
  ["zht", ["zh-TW"]],
  ["zht", ["zh-Hant"]],
  ["zh", ["zh-SG"]],
  ["br", ["pt-PT"]],
  ["no", ["nn"]],
  ["en", ["pa-IN"]],
  ["pa", ["pa-Arab-PK"]],
  ["az", ["az-Latn-AZ"]],
  ["de", ["", "az-Cyrl-AZ", "de-AT"]],
  ["en", ["tlh"]],
  ["en", ["fil-PH", "en-US"]],
])("takes %s for a platform that prefers %j", (locale, languages) => {
  prefer(languages)
  expect(detectLocale()).toBe(locale)
})

it("asks for the single language of a platform without a list", () => {
  prefer([], "sv-SE")
  expect(detectLocale()).toBe("sv")
})

it.each([
  ["de", "de"],
  ["de", '"de"'],
  ["de", '{"locale":"de"}'],
  ["fr", '["de"]'],
  ["fr", '{"locale":"xx"}'],
  ["fr", "7"],
  ["fr", null],
])("resolves to %s when %j is stored and the platform speaks French", async (locale, stored) => {
  prefer(["fr-FR"])
  const storeGet = vi.fn(async () => stored)
  vi.stubGlobal("api", { storeGet })
  const { initI18n, t } = await import("./interfaceTexts.ts")
  expect(await Promise.all([initI18n(), initI18n()])).toEqual([locale, locale])
  expect(storeGet).toHaveBeenCalledExactlyOnceWith("tessaret.global.dat", "language")
  expect(t("desktop.dialog.chooseFile")).toBe({ de: "Datei auswählen", fr: "Choisir un fichier" }[locale])
})

it("keeps the platform's language when the store can't be read", async () => {
  prefer(["es-MX"])
  vi.stubGlobal("api", { storeGet: () => Promise.reject(new Error("denied")) })
  const { initI18n } = await import("./interfaceTexts.ts")
  expect(await initI18n()).toBe("es")
})
