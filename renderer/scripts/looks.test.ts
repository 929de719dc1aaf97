// @vitest-environment node
import { chromium } from "playwright-core"
import { expect, it } from "vitest"
import { findBrowser } from "../../desktop/host/chromium/findBrowser.ts"
import styles from "../session-ui/kit/choices.css?raw"

const colours = ":root { --bg-hover: rgb(1, 1, 1); --bg-press: rgb(2, 2, 2) } .tab { transition: none !important }"

it("shows which tab is chosen, also under the pointer that has just chosen it", async () => {
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const page = await browser.newPage()
    const states = ['aria-selected="true"', 'aria-current="page"', 'aria-pressed="true"', 'aria-pressed="false"']
    const tabs = states.map((state) => `<button class="tab" ${state}>Slide</button>`).join("")
    await page.setContent(`<style>${styles}${colours}</style>${tabs}`)
    const grounds: string[] = []
    for (const tab of await page.locator(".tab").all()) {
      await tab.hover()
      grounds.push(await tab.evaluate((element) => getComputedStyle(element).backgroundColor))
    }
    expect(grounds).toEqual(["rgb(2, 2, 2)", "rgb(2, 2, 2)", "rgb(2, 2, 2)", "rgb(1, 1, 1)"])
  } finally {
    await browser.close()
  }
})
