/** Waits until the running application shows a page in its window, then closes the window as its user would. */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { chromium } from "playwright-core"
import { userDataFolder } from "../desktop/app/identity.ts"
import { pageOrigin } from "../desktop/host/chromium/pageAddress.ts"
import { until } from "../desktop/testing/until.ts"

/** A fresh clone builds everything first. */
const patience = 180_000

const connect = async () => {
  try {
    const [port] = readFileSync(join(userDataFolder(), "browser/DevToolsActivePort"), "utf8").split("\n")
    return await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  } catch {
    return undefined
  }
}

const browser = await until(connect, () => "The application has no browser", patience)
const firstPage = () =>
  browser
    .contexts()
    .flatMap((context) => context.pages())
    .find((page) => page.url().startsWith(pageOrigin))
const page = await until(firstPage, () => "The application opened no window", patience)
await page.waitForSelector("#root > *", { timeout: patience })
await page.close()
await browser.close()
