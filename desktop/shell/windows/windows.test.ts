/*
 * Checks the windows' behaviour against fake windows and a temporary user data folder: restoring,
 * closing, links, fullscreen, zoom, remembered bounds and who may call. Most tests set up an
 * application first, because the store and the host are reached through it. Events are emitted by
 * hand, and results are read from the store, the folder, the host's notes or the messages sent to
 * the page.
 */
import { readdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setImmediate as settled } from "node:timers/promises"
import { pathToFileURL } from "node:url"
import { expect, it } from "vitest"
import type { Emitter } from "../../host/Emitter.ts"
import { application } from "../application.ts"
import { getStore } from "../settings/getStore.ts"
import { testApplication } from "../testing/testApplication.ts"
import { createWindowStateKeeper } from "./createWindowStateKeeper.ts"
import { openExternalURL, resolveExternalURL, resolveLocalFilePath } from "./links.ts"
import {
  getLastFocusedWindow,
  getWindowID,
  registerWindow,
  restoreMainWindows,
  safeWindowURL,
  setAppQuitting,
} from "./mainWindows.ts"
import { testWindow } from "./testing/TestWindow.ts"
import { assertTrustedMainFrame } from "./trustedChannels.ts"
import { windowDataFile, windowStateFile } from "./windowFiles.ts"
import { wireFullscreen } from "./wireFullscreen.ts"
import { setPinchZoomEnabled, wireZoom } from "./zoom.ts"

/**
 * The least that restoring needs: a window registered under its id. It is async because restoring
 * awaits what it is given.
 */
const createMainWindow = async (id: string) => {
  const window = testWindow()
  registerWindow(window, id)
  return window
}

it("windows come back at the next start unless the user closed them while others were open", async () => {
  using test = testApplication()
  setAppQuitting(false) // other tests in this process may have quit
  const ids = () => getStore().get("windowIds")
  // Nothing is remembered yet, but one window opens all the same and its new id is stored.
  const [first] = await restoreMainWindows(createMainWindow)
  const firstId = getWindowID(first!)
  expect(ids()).toEqual([firstId])

  // This id holds characters that file names can't, so its files must be found by their converted
  // names.
  const second = await createMainWindow("a/b c")
  const third = await createMainWindow("third")
  second.emit("focus")
  // Files that only this window uses; closing it for good must delete them, which leaves just the
  // settings.
  for (const name of [windowStateFile("a/b c"), windowDataFile("a/b c")]) writeFileSync(join(test.userData, name), "{}")
  expect(getLastFocusedWindow()).toBe(second)
  second.close()
  expect([safeWindowURL(second), safeWindowURL(third)]).toEqual(["<destroyed>", "qz://renderer/index.html"])
  expect(ids()).toEqual([firstId, "third"])
  expect(readdirSync(test.userData)).toEqual(["tessaret.settings"])
  // The window that had the focus is gone, so another open one takes its place.
  expect(getLastFocusedWindow()).toBe(first)

  const { app } = application().host as unknown as { app: Emitter<{ "windows-lost": [] }> }
  // From here on, closing counts as part of the application's end: both ids stay stored although
  // both windows close.
  app.emit("windows-lost")
  third.close()
  first!.close()
  setAppQuitting(false)
  expect(ids()).toEqual([firstId, "third"])
  // The same ids return in the same order.
  expect((await restoreMainWindows(createMainWindow)).map(getWindowID)).toEqual([firstId, "third"])
})

it("a window that can't open leaves the others alone", async () => {
  using test = testApplication()
  // The first id fails to open. The second is longer than many file systems allow for a name, and
  // works because file names take only its first 100 characters.
  getStore().set("windowIds", ["one", "x".repeat(300)])
  const open = async (id: string) => {
    if (id === "one") throw new Error("No room")
    createWindowStateKeeper(id).manage(testWindow())
    return createMainWindow(id)
  }
  expect(await restoreMainWindows(open)).toHaveLength(1)
  getStore().set("windowIds", ["one"])
  // With no window left to show, the error reaches the caller instead of an empty list.
  await expect(restoreMainWindows(open)).rejects.toThrow("No room")
  expect(test.userData).toBeTruthy()
})

it("windows open and close also where nothing can be written", async () => {
  using test = testApplication()
  rmSync(test.userData, { recursive: true })
  // A plain file where the folder should be makes every write beneath it fail.
  writeFileSync(test.userData, "no folder")
  const windows = [await createMainWindow("first"), await createMainWindow("second")]
  expect(() => windows.forEach((window) => window.close())).not.toThrow()
})

it("a window's files bear its id as far as file names can", () => {
  // Each character outside letters, digits, dot, underscore and hyphen becomes one hyphen, so "a/b
  // c" gives "a-b-c". Different ids can therefore share a file name.
  expect([windowStateFile("a/b c"), windowDataFile("é")]).toEqual(["window-state-a-b-c.json", "tessaret.window.-.dat"])
})

it.each([
  ["HTTPS://Example.com/a b", "https://example.com/a%20b"],
  ["mailto:ada@example.com", "mailto:ada@example.com"],
  ["file:///etc/passwd", undefined],
  ["qz://renderer/index.html", undefined],
  ["javascript:alert(1)", undefined],
  ["/etc/passwd", undefined],
])("of %s, other programs may open %s", (value, expected) => {
  using test = testApplication()
  expect(resolveExternalURL(value)).toBe(expected)
  openExternalURL(value)
  // The host notes what it opens, so an empty list proves that a refused address never got there.
  expect(test.notes).toEqual(expected ? [`open ${expected}`] : [])
})

it("only addresses of this machine's files have a path", () => {
  // The space becomes %20 in the address and has to be decoded on the way back.
  const path = join(import.meta.dirname, "a b.pptx")
  expect(resolveLocalFilePath(pathToFileURL(path).href)).toBe(path)
  // In turn: a file on another machine, a bare path without scheme, a web address, and an encoded
  // slash, which can't be part of a file name.
  for (const value of ["file://server/share/a.pptx", path, "https://example.com/a", "file:///a%2Fb"]) {
    expect(resolveLocalFilePath(value)).toBeUndefined()
  }
})

it("a page hears when its window begins and ceases to fill the screen", () => {
  const window = testWindow()
  wireFullscreen(window)
  // Only changes count: "maximized" sends nothing, the first "fullscreen" sends true, its
  // repetition nothing, "normal" sends false and "minimized" nothing.
  for (const state of ["maximized", "fullscreen", "fullscreen", "normal", "minimized"] as const) window.become(state)
  expect(window.sent).toEqual([
    ["window-fullscreen-changed", true],
    ["window-fullscreen-changed", false],
  ])
})

it("gestures zoom within bounds while the setting allows it, and the page hears of each", async () => {
  using application = testApplication()
  const window = testWindow()
  // Changing the setting reaches windows through the host's list, so this one has to be in it.
  application.windows.push(window)
  wireZoom(window)
  const zoom = async (direction: "in" | "out", times: number) => {
    // The fake window applies each zoom at once, so gestures add up within the loop; the messages
    // follow asynchronously, and only the last is returned.
    for (let time = 0; time < times; time++) window.emit("zoom-gesture", direction)
    await settled()
    return window.sent.splice(0).at(-1)
  }
  // Pinching is off at first: the 1.2 that the gesture asks for is dropped for 1, and the page is
  // told anyway.
  expect(await zoom("in", 1)).toEqual(["zoom-factor-changed", 1])

  await setPinchZoomEnabled(true)
  expect(window.sent.splice(0)).toEqual([
    ["pinch-zoom-enabled-changed", true],
    ["zoom-factor-changed", 1],
  ])
  // 1 + 10 × 0.2 = 3. Sixty more steps would reach 15 and stop at 10; sixty back would reach -2
  // and stop at 0.2.
  expect(await zoom("in", 10)).toEqual(["zoom-factor-changed", 3])
  expect(await zoom("in", 60)).toEqual(["zoom-factor-changed", 10])
  expect(await zoom("out", 60)).toEqual(["zoom-factor-changed", 0.2])

  // Switching off also brings the page back from 0.2 to 1.
  await setPinchZoomEnabled(false)
  expect(window.sent).toEqual([
    ["pinch-zoom-enabled-changed", false],
    ["zoom-factor-changed", 1],
  ])
})

it("a window comes back as it was, but not minimised, and a damaged memory doesn't matter", () => {
  using application = testApplication()
  const window = testWindow()
  createWindowStateKeeper("a").manage(window)
  // The event alone makes the keeper save while the window stays usable; a new keeper then has to
  // read what was stored.
  const remembered = () => {
    window.emit("closed")
    return createWindowStateKeeper("a").last
  }
  window.become("normal", { x: -5, width: 900 })
  // x and width come from the change, y and height from the fake window's defaults.
  const bounds = { x: -5, y: 20, width: 900, height: 800 }
  expect(remembered()).toEqual({ bounds, state: "normal" })
  window.become("maximized", { x: 0, y: 0, width: 1920, height: 1080 })
  // The bounds stay those of the normal window, so leaving the maximized state can bring them
  // back.
  expect(remembered()).toEqual({ bounds, state: "maximized" })
  window.become("minimized")
  expect(remembered()).toEqual({ bounds, state: "maximized" })

  // Not a number, not whole, negative and far too large. One bad width discards the whole memory,
  // position included, for the default size.
  for (const width of ["wide", 800.5, -5, 1e12]) {
    const damaged = { bounds: { ...bounds, width }, state: "open" }
    writeFileSync(join(application.userData, windowStateFile("a")), JSON.stringify(damaged))
    expect(createWindowStateKeeper("a").last).toEqual({ bounds: { width: 1280, height: 800 }, state: "normal" })
  }
})

it("only a live window on one of our own pages may call", () => {
  const window = testWindow()
  const call = () => assertTrustedMainFrame({ window })
  expect(call).not.toThrow()
  // The right path under a foreign scheme or host is not enough.
  for (const address of ["https://example.com/index.html", "qz://other/index.html", "about:blank", ""]) {
    window.address = address
    expect(call).toThrow("Invalid IPC sender")
  }
  window.address = "qz://renderer/index.html"
  // The address is right again, so only the closed window can be the reason for refusal.
  window.close()
  expect(call).toThrow("Invalid IPC sender")
})
