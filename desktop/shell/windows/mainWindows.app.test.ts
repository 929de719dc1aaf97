/*
 * Runs the real application and checks that the ids, places and states of its windows outlast a
 * run, and that a second start gives way to the first. Runs that follow each other share one home,
 * so what one writes to its files is what the next one starts from. A page tells its window's id
 * through the bridge, while a debugging session on the same page moves and measures the window
 * around it.
 */
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { until } from "../../testing/until.ts"
import { RunningVantelo } from "../../testing/RunningVantelo.ts"

interface Place {
  readonly left?: number
  readonly top?: number
  readonly width?: number
  readonly height?: number
  readonly windowState?: "normal" | "minimized" | "maximized" | "fullscreen"
}

/** A window as its user sees and moves it. */
const windowOf = async (page: Page) => {
  const session = await page.context().newCDPSession(page)
  const { windowId } = await session.send("Browser.getWindowForTarget")
  return {
    id: await page.evaluate<string>("api.getWindowID()"),
    move: (bounds: Place) => session.send("Browser.setWindowBounds", { windowId, bounds }),
    place: async (): Promise<Place> => (await session.send("Browser.getWindowForTarget")).bounds,
  }
}

test("all windows come back as they were, after an orderly end and after a kill", async () => {
  const bounds = { x: 50, y: 10, width: 700, height: 450 }
  const files = {
    "tessaret.settings": { windowIds: ["one", "two"] },
    "window-state-one.json": { bounds, state: "normal" },
    "window-state-two.json": { bounds, state: "maximized" },
  }
  const windowsOf = async (vantelo: RunningVantelo) => {
    const windows = await Promise.all((await vantelo.pages(2)).map(windowOf))
    // Sorted by id, so that the order in which the pages are found doesn't matter.
    const [one, two] = windows.toSorted((a, b) => a.id.localeCompare(b.id))
    expect([one!.id, two!.id]).toEqual(["one", "two"])
    expect(await two!.place()).toMatchObject({ windowState: "maximized" })
    return one!
  }
  await using first = new RunningVantelo({ files })
  const one = await windowsOf(first)
  expect(await one.place()).toMatchObject({ left: 50, top: 10, width: 700, height: 450 })
  await one.move({ left: 30, top: 40, width: 600, height: 500 })
  first.process.kill("SIGTERM")
  expect(await first.exited).toBe(0)

  await using second = new RunningVantelo({ home: first.home })
  const again = await windowsOf(second)
  expect(await again.place()).toMatchObject({ left: 30, top: 40, width: 600, height: 500 })
  await again.move({ left: 70 })
  // Bounds are saved up to 200 ms after a move, and a killed process can't catch up on that. The
  // values kept before, 30, 40, 600 and 500, contain no "70", so its appearance means that this
  // move is on disk.
  await until(() => second.file("window-state-one.json").includes("70"))
  second.process.kill("SIGKILL")
  // A start beside a running application in the same home merely ends, as the next test shows, so
  // the second must be gone before the third begins.
  await second.nothingLeft()

  await using third = new RunningVantelo({ home: first.home })
  expect(await (await windowsOf(third)).place()).toMatchObject({ left: 70, top: 40, width: 600, height: 500 })
})

test("a second start brings the window of the first one forward and ends", async () => {
  await using first = new RunningVantelo()
  const window = await windowOf(await first.page())
  await window.move({ windowState: "minimized" })
  const second = new RunningVantelo({ home: first.home })
  expect(await second.exited).toBe(0)
  await until(async () => (await window.place()).windowState === "normal")
  expect(await first.pages(1)).toHaveLength(1)
})
