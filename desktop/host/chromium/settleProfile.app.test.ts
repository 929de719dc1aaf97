import { chromium } from "playwright-core"
import { expect, test } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { Browser } from "./Browser.ts"
import { findBrowser } from "./findBrowser.ts"
import { FirstWindow } from "./FirstWindow.ts"
import { settleProfile } from "./settleProfile.ts"
import { Targets } from "./Targets.ts"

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

test("the first window opens where the browser noted it last", async () => {
  const first = new FirstWindow("name")
  // As the browser writes it, with a step for each dot.
  const bounds = { left: 33, top: 44, right: 633, bottom: 433, maximized: false }
  const screen = { work_area_left: 0, work_area_top: 0, work_area_right: 800, work_area_bottom: 600 }
  const noted = first.place.split(".").reduceRight<object>((rest, step) => ({ [step]: rest }), { ...bounds, ...screen })
  const preferences = JSON.stringify({ browser: { app_window_placement: noted } })
  using profile = temporaryFolder({ "Default/Preferences": preferences })
  const browser = new Browser({
    windowClass: "Name",
    profile: profile.path,
    crashDumps: undefined,
    headless: true,
    debuggingPort: undefined,
    first,
    proxy: "http://127.0.0.1:1",
  })
  first.expect(new Targets(browser.devTools.browser))
  await browser.devTools.browser.send("Target.setDiscoverTargets", { discover: true })
  const window = await first.take(browser.devTools, { width: 600, height: 389 })
  expect(await window?.frame).toMatchObject({ left: 33, top: 44, width: 600, height: 389 })
  await browser.stop()
})
