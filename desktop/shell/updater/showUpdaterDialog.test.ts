/*
 * Checks which dialogs users get for a state of the updater, and that an offer installs only if
 * its first button is pressed. `open` puts a fake dialog into the application's host, so
 * `testApplication` has to come before it in a test. The updater is a fake too, and keeps one
 * state throughout.
 */
import { expect, it, vi } from "vitest"
import type { MessageOptions } from "../../host/Host.ts"
import { application } from "../application.ts"
import { testApplication } from "../testing/testApplication.ts"
import type { UpdaterController, UpdaterState } from "./createUpdaterController.ts"
import { followUpdates } from "./followUpdates.ts"
import { showUpdaterDialog } from "./showUpdaterDialog.ts"

/** With a user who presses the button of this position. */
const open = (state: UpdaterState, pressed: number) => {
  const message = vi.fn(async (_window: unknown, _options: MessageOptions) => pressed)
  Object.assign(application().host, { dialogs: { message } })
  const install = vi.fn(async () => {})
  const updater: UpdaterController = {
    getState: () => state,
    check: async () => state,
    start: async () => state,
    subscribe(listener) {
      listener(state)
      return () => {}
    },
    install,
  }
  return { updater, install, titles: () => message.mock.calls.map(([, { title }]) => title) }
}

// The last column counts installations. Each row presses button 0, which is "OK" in a plain
// message but the restart in an offer.
it.each<[UpdaterState, readonly string[], number]>([
  [{ status: "error", message: "offline" }, ["No answer about updates"], 0],
  [{ status: "up-to-date" }, ["Vantelo is up to date"], 0],
  [{ status: "disabled" }, [], 0],
  [{ status: "ready", version: "0.2.0" }, ["An update is ready"], 1],
])("who asks for updates hears of %j", async (state, titles, installations) => {
  using _application = testApplication()
  const asked = open(state, 0)
  await showUpdaterDialog(asked.updater)
  expect(asked.titles()).toEqual(titles)
  expect(asked.install).toHaveBeenCalledTimes(installations)
})

it("a version that is ready is offered once, and waits if the user wants it later", async () => {
  using _application = testApplication()
  const { updater, install, titles } = open({ status: "ready", version: "0.2.0" }, 1)
  // The listener hears "ready" at once and opens the offer. `showUpdaterDialog` asks before that
  // promise has settled, so `offerUpdate` hands it the same one instead of a second dialog.
  followUpdates(updater)
  await showUpdaterDialog(updater)
  expect(titles()).toEqual(["An update is ready"])
  expect(install).not.toHaveBeenCalled()
})
