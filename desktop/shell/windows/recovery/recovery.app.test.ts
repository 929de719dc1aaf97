/*
 * Breaks a running application in four ways and checks what its user and its logs get to know.
 * Three tests break a page, wait for the dialog that follows and leave it by a different button
 * each; the last kills a process behind the page, which must go on without a new window. Each test
 * starts an application of its own, so they can run at the same time.
 */
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { pressButton } from "../../../testing/pressButton.ts"
import { RunningVantelo } from "../../../testing/RunningVantelo.ts"

/** Does what breaks the page of a window, and presses a button of the dialog that opens then. */
const dialogAfter = async (page: Page, cause: () => unknown) => {
  // The dialog is a page too. Waiting for it begins before the cause, or a dialog that opens
  // quickly would be missed.
  const opened = page.context().waitForEvent("page")
  await cause()
  const dialog = await opened
  return { text: await dialog.innerText("main"), press: (name: string) => pressButton(dialog, name) }
}

// Side by side, because most of the time goes by while a page hangs.
test.concurrent("a page that can't be loaded is reported, and the user may quit", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  const session = await page.context().newCDPSession(page)
  const dialog = await dialogAfter(page, async () => {
    const offline = { offline: true, latency: 0, downloadThroughput: 0, uploadThroughput: 0 }
    await session.send("Network.emulateNetworkConditions", offline)
    // The reload is meant to fail; its rejection is caught here so that it doesn't fail the test.
    void page.reload().catch(() => undefined)
  })
  expect(dialog.text).toContain("This window could not be loaded")
  await dialog.press("Quit")
  expect(await vantelo.exited).toBe(0)
  expect(vantelo.log("window")).toMatch(/renderer load failed .*errorCode=-\d+/)
  await vantelo.nothingLeft()
})

test.concurrent("a page that crashes is reported, and the application starts again with its window", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  const id = await page.evaluate<string>("api.getWindowID()")
  const session = await page.context().newCDPSession(page)
  // Not awaited, because a page that crashes may never answer the command.
  const dialog = await dialogAfter(page, () => void session.send("Page.crash").catch(() => undefined))
  expect(dialog.text).toContain("This window has stopped working")
  expect(dialog.text).not.toContain(id)
  expect(vantelo.log("window")).toContain("renderer process gone")
  await dialog.press("Restart")
  expect(await vantelo.exited).toBe(0)
  // A window without a remembered id would get a random one, so the same id means that this one
  // was restored.
  expect(await (await vantelo.page()).evaluate("api.getWindowID()")).toBe(id)
})

test.concurrent("a page that hangs is reported, and the log tells what it was doing", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  // The timer lets the evaluation return before the page hangs, and the closing "undefined" keeps
  // the timer's id from being its result. The function has a name so that the call stack can show
  // it.
  const hang = `setTimeout(function spin() { for (const end = Date.now() + 12_000; Date.now() < end; ); }); undefined`
  const dialog = await dialogAfter(page, () => page.evaluate(hang))
  expect(dialog.text).toContain("This window isn’t responding")
  // The report is written only when sampling ends, which it does by itself after 15 seconds at the
  // latest, with no button pressed.
  const log = await vantelo.logged("window", "Total Samples")
  // One space comes from the report's own format, the other four are the indentation of the
  // stack's first line.
  expect(log).toMatch(/<\d+> {5}at spin/)
  await dialog.press("Keep waiting")
  expect(await page.evaluate("api.getZoomFactor()")).toBe(1)
})

test.concurrent("an engine that dies comes back, and the window stays", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  await page.evaluate("api.awaitInitialization()")
  const [engine] = vantelo.processes("sidecar.ts")
  process.kill(engine!, "SIGKILL")
  await vantelo.logged("main", "local sidecar recovered")
  expect(vantelo.processes("sidecar.ts")).not.toContain(engine)
  // The same page object still answers, so its window wasn't replaced along with the process.
  expect(await page.evaluate("api.getZoomFactor()")).toBe(1)
})
