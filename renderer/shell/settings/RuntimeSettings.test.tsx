import { screen } from "@solidjs/testing-library"
import { expect, it, vi } from "vitest"
import { exampleRuntimes } from "../../testing/exampleSettings.ts"
import { button, later, openPage, press, see, settled, t } from "../../testing/openPage.tsx"
import { RuntimeSettings } from "./RuntimeSettings.tsx"

const open = async (world: Parameters<typeof openPage>[1] = {}) => {
  const api = openPage(
    (made) => (
      <RuntimeSettings
        workspaces={made.vanteloWorkspaces}
        exportDebugLogs={() => made.exportDebugLogs()}
        diagnostics={made.vanteloDiagnostics}
        t={t}
      />
    ),
    world,
  )
  await settled()
  return api
}
const details = () => document.querySelector("details")!

it("shows what is wrong until a self-test finds it repaired", async () => {
  const api = await open({ runtime: exampleRuntimes.broken })
  expect(details().open).toBe(true)
  await see(t("shell.settings.runtime.failure.CORRUPT_RUNTIME"))
  await see(t("shell.settings.runtime.versionUnavailable"))

  const answer = later<void>()
  const selfTest = api.vanteloWorkspaces.runRuntimeSelfTest
  vi.spyOn(api.vanteloWorkspaces, "runRuntimeSelfTest").mockImplementationOnce(async () => {
    await answer.promise
    return selfTest()
  })
  await press(t("shell.settings.runtime.selfTest"))
  expect([button(t("shell.settings.runtime.testing")).disabled, button(/Export logs/).disabled]).toEqual([true, true])
  api.world.runtime = exampleRuntimes.repaired
  answer.answer()
  await see(t("shell.settings.runtime.restartRequired"))
  expect(details().open).toBe(false)
})

it.each(["/home/jane/Downloads/logs $&.zip", "C:\\Users\\jane\\Downloads\\logs $&.zip"])(
  "names the file of the exported logs in %s",
  async (path) => {
    const api = await open()
    vi.spyOn(api, "exportDebugLogs").mockResolvedValueOnce(path).mockRejectedValueOnce(new Error("disk full"))
    await press(/Export logs/)
    await see("Saved in your downloads: logs $&.zip")
    await press(/Export logs/)
    await see(t("shell.settings.runtime.actionError"))
    expect(screen.queryByText(/Saved in your downloads/)).toBeNull()
  },
)

it("keeps the user's choice about diagnostic events, and says when it isn't stored", async () => {
  const api = await open()
  const store = vi.spyOn(api.vanteloDiagnostics, "setEventsEnabled").mockRejectedValueOnce(new Error("offline"))
  const toggle = screen.getByRole<HTMLInputElement>("checkbox")
  toggle.click()
  await see(t("shell.settings.privacy.saveError"))
  expect(toggle.checked).toBe(false)
  toggle.click()
  await settled()
  expect(screen.queryByText(t("shell.settings.privacy.saveError"))).toBeNull()
  expect(store.mock.calls).toEqual([[false], [true]])
})

it("offers no choice about diagnostic events while it doesn't know the present one", async () => {
  openPage((made) => {
    vi.spyOn(made.vanteloDiagnostics, "getEventsEnabled").mockRejectedValue(new Error("offline"))
    return (
      <RuntimeSettings
        workspaces={made.vanteloWorkspaces}
        exportDebugLogs={() => made.exportDebugLogs()}
        diagnostics={made.vanteloDiagnostics}
        t={t}
      />
    )
  })
  await settled()
  const { checked, disabled } = screen.getByRole<HTMLInputElement>("checkbox")
  expect([checked, disabled]).toEqual([true, true])
})
