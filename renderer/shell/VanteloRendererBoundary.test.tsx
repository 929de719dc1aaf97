import { createEffect, createSignal, flush } from "solid-js"
import { screen } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { button, later, openPage, press, see, settled } from "../testing/openPage.tsx"
import { VanteloRendererBoundary } from "./VanteloRendererBoundary.tsx"

/** An interface that works until it is told to fail. */
const openInterface = (error: unknown) => {
  const [broken, setBroken] = createSignal(false)
  const Interface = () => {
    createEffect(broken, (now) => {
      if (now) throw error
    })
    return <p>All projects</p>
  }
  const api = openPage(() => (
    <VanteloRendererBoundary version="1.2.3">
      <Interface />
    </VanteloRendererBoundary>
  ))
  vi.spyOn(api, "recordFatalRendererError")
  vi.spyOn(api, "relaunch")
  const fail = () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {})
    setBroken(true)
    flush()
    log.mockRestore()
  }
  return { api, fail }
}

it("replaces an interface that fails while it works, and reports that once", async () => {
  const { api, fail } = openInterface(new RangeError("out of order in C:\\Users\\Jane Doe\\deck.pptx again"))
  expect(screen.queryByRole("alert")).toBeNull()
  fail()
  await settled()
  expect(screen.queryByText("All projects")).toBeNull()
  expect(document.activeElement).toBe(screen.getByRole("alert"))
  expect(api.recordFatalRendererError).toHaveBeenCalledExactlyOnceWith({
    error: "RangeError: out of order in <path> again",
    url: "vantelo://desktop",
    version: "1.2.3",
    platform: "desktop",
    os: navigator.platform,
  })
})

it("exports diagnostics as often as needed, and restarts with a new engine whatever fails", async () => {
  const { api, fail } = openInterface("plain text")
  const first = later<string>()
  vi.spyOn(api, "exportDebugLogs").mockReturnValueOnce(first.promise)
  const engine = later<void>()
  vi.spyOn(api, "killSidecar").mockReturnValue(engine.promise)
  fail()
  await press("Export diagnostics")
  expect(button("Exporting…").disabled).toBe(true)
  first.refuse(new Error("disk full"))
  await see("Diagnostics could not be exported. Restart and try again.")
  await press("Export diagnostics")
  await see("Diagnostics saved.")

  await press("Restart Vantelo")
  expect(api.relaunch).not.toHaveBeenCalled()
  engine.refuse(new Error("already gone"))
  await settled()
  expect(api.relaunch).toHaveBeenCalledOnce()
})
