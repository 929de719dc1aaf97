import { chromium } from "playwright-core"
import { expect, test } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { findBrowser } from "./findBrowser.ts"
import { settleProfile } from "./settleProfile.ts"

const settings = [
  ["credentials_enable_service", false],
  ["credentials_enable_autosignin", false],
  ["autofill.profile_enabled", false],
  ["autofill.credit_card_enabled", false],
  ["translate.enabled", false],
  ["download.prompt_for_download", true],
] as const

test.each([
  ["a new profile", {}],
  ["one that offered to keep passwords", { credentials_enable_service: true, autofill: { profile_enabled: true } }],
])("the browser keeps no passwords, fills in nothing and translates nothing: %s", async (_which, before) => {
  using profile = temporaryFolder({ "Default/Preferences": JSON.stringify({ homepage: "about:blank", ...before }) })
  settleProfile(profile.path)
  const args = process.getuid?.() === 0 ? ["--no-sandbox"] : []
  const context = await chromium.launchPersistentContext(profile.path, { executablePath: findBrowser(), args })
  try {
    const page = await context.newPage()
    // Here the browser itself tells what it goes by.
    await page.goto("chrome://settings/")
    await page.waitForFunction("globalThis.chrome?.settingsPrivate")
    const valueOf = (name: string) =>
      page.evaluate(`chrome.settingsPrivate.getPref("${name}").then(({ value }) => value)`)
    for (const [name, value] of settings) expect([name, await valueOf(name)]).toEqual([name, value])
    expect(await valueOf("homepage")).toBe("about:blank")
  } finally {
    await context.close()
  }
})
