/*
 * Puts a fake window through hangs, crashes and failed loads, and checks what its recovery
 * samples, logs and offers. A shared helper sets up the application and replaces its message
 * dialogs by promises that stay open until the test answers them with a button's index. Quitting
 * and relaunching only leave notes, so a test can tell which way out was taken. Since answers and
 * samples arrive asynchronously, the tests advance a fake clock or wait for pending work before
 * they look.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setImmediate as settled } from "node:timers/promises"
import { afterEach, expect, it, vi } from "vitest"
import type { MessageOptions } from "../../../host/Host.ts"
import { application } from "../../application.ts"
import { initLogging } from "../../logs/initLogging.ts"
import { currentLogRunDirectory } from "../../logs/runLog.ts"
import { testApplication } from "../../testing/testApplication.ts"
import {
  setRelaunchHandler,
  setSensitiveValues,
  setUnresponsiveObserver,
  type UnresponsiveEpisode,
} from "../recoveryHandlers.ts"
import { type TestWindow, testWindow } from "../testing/TestWindow.ts"
import { wireWindowRecovery } from "./wireWindowRecovery.ts"

// Clock, environment and observer belong to the whole process, so a test that left them changed
// would disturb the next. The relaunch handler needs no reset, as the helper sets it anew for each
// window.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  setUnresponsiveObserver(() => {})
})

/** A window with its recovery, in an application whose user answers dialogs when the test says so. */
const recoveringWindow = () => {
  const test = testApplication()
  initLogging()
  // In the order in which they were opened, answered ones included, so index 1 is the second
  // dialog of a test.
  const dialogs: { readonly options: MessageOptions; readonly answer: (button: number) => void }[] = []
  const message = (_window: unknown, options: MessageOptions) =>
    new Promise<number>((answer) => dialogs.push({ options, answer }))
  Object.assign(application().host, { dialogs: { message } })
  Object.assign(application().host.app, { quit: () => test.notes.push("quit") })
  setRelaunchHandler(() => test.notes.push("relaunch"))
  const window = testWindow()
  wireWindowRecovery(window, "one")
  return {
    window,
    dialogs,
    notes: test.notes,
    userData: test.userData,
    // Reads the file anew at each call, so it shows what was logged up to that moment.
    log: () => readFileSync(join(currentLogRunDirectory()!, "window.log"), "utf8"),
    [Symbol.dispose]: () => test[Symbol.dispose](),
  }
}

/**
 * A failure that deserves a dialog: the main frame, and a code other than -3. Tests change one of
 * the two to get a failure that is only logged.
 */
const failure = { code: -6, description: "net::ERR_FILE_NOT_FOUND", url: "qz://renderer/index.html", isMainFrame: true }
/**
 * With the exit code undefined, the dialog has to fall back to the text for an unknown one.
 */
const crash = { reason: "crashed", exitCode: undefined }

it("a page that hangs for long is sampled for 15 seconds, most frequent call stacks first", async () => {
  vi.useFakeTimers()
  using test = recoveringWindow()
  const episodes: UnresponsiveEpisode[] = []
  setUnresponsiveObserver((episode) => episodes.push(episode))
  // The third take throws and must not end the sampling. Once the list is used up, every take
  // yields "b", so of 14 successful samples 13 would be "b" and one "a".
  const stacks = ["a", "b", new Error("No script is running"), "b"]
  test.window.callStack = async () => {
    const stack = stacks.shift() ?? "b"
    if (stack instanceof Error) throw stack
    return stack
  }
  test.window.emit("unresponsive")
  // Reported twice, yet one episode and one dialog are expected below.
  test.window.emit("unresponsive")
  // Five seconds beyond the limit, so the episode must have ended by itself at 15,000 ms, and the
  // later "responsive" must not add another. The async variant lets the awaited call stacks settle
  // between timers.
  await vi.advanceTimersByTimeAsync(20_000)
  test.window.emit("responsive")

  expect(episodes).toEqual([{ window: "one", durationMs: 15_000, samples: expect.any(Number) }])
  const { samples } = episodes[0]!
  expect(samples).toBeGreaterThan(11)
  const lines = [
    "renderer unresponsive samples",
    "Window: one",
    "URL: qz://renderer/index.html",
    `<${samples - 1}> b`,
    "<1> a",
  ]
  // Compared as one block, which also fixes the order of the stacks and the indentation by four
  // spaces.
  expect(test.log()).toContain([...lines, `Total Samples: ${samples}`].join("\n    "))
  expect(test.log()).toContain("failed to collect unresponsive sample")
  expect(test.dialogs).toHaveLength(1)
})

it.each([
  ["responds again", (window: TestWindow) => window.emit("responsive")],
  ["crashes", (window: TestWindow) => window.emit("gone", crash)],
  ["is closed", (window: TestWindow) => window.close()],
])("sampling ends when the window %s, and not even begins while a developer looks in", async (_end, end) => {
  vi.useFakeTimers()
  using test = recoveringWindow()
  const samples: number[] = []
  setUnresponsiveObserver((episode) => samples.push(episode.samples))
  test.window.emit("unresponsive")
  await vi.advanceTimersByTimeAsync(2_500)
  end(test.window)
  // 2.5 seconds leave room for two samples, and each of the three endings must report them at
  // once.
  expect(samples).toEqual([2])

  // With the developer tools open, even 20 seconds of hanging add no episode.
  test.window.devTools.isOpen = () => true
  test.window.emit("unresponsive")
  await vi.advanceTimersByTimeAsync(20_000)
  expect(samples).toEqual([2])
})

it("each failure offers its own ways out, one dialog at a time", async () => {
  using test = recoveringWindow()
  const choose = async (button: number) => {
    test.dialogs.at(-1)!.answer(button)
    // The choice takes effect only after the dialog's promise has resolved, hence the wait. Taking
    // the notes out afterwards lets the next call start from an empty list.
    await vi.waitFor(() => expect(test.notes).not.toEqual([]))
    return test.notes.splice(0)
  }
  // A failed subframe and an aborted load of the main frame (-3) are no reason to bother the user.
  test.window.emit("load-failed", { ...failure, isMainFrame: false })
  test.window.emit("load-failed", { ...failure, code: -3 })
  expect(test.dialogs).toEqual([])

  test.window.emit("load-failed", failure)
  // The crash comes while the first dialog is still unanswered and must not open a second.
  test.window.emit("gone", crash)
  expect(test.dialogs).toHaveLength(1)
  expect(test.dialogs[0]!.options).toMatchObject({
    type: "warning",
    message: "This window could not be loaded",
    detail: expect.stringContaining("net::ERR_FILE_NOT_FOUND"),
    buttons: ["Restart", "Export logs", "Quit"],
    defaultId: 0,
    cancelId: 2,
  })
  expect(await choose(2)).toEqual(["quit"])

  test.window.emit("gone", crash)
  expect(test.dialogs[1]!.options.detail).toContain("unknown")
  expect(await choose(0)).toEqual(["relaunch"])

  test.window.emit("unresponsive")
  // A window that hangs may recover, so the third button waits here instead of quitting.
  expect(test.dialogs[2]!.options.buttons).toEqual(["Restart", "Export logs", "Keep waiting"])
})

it("a dialog that closes with its window quits nothing", async () => {
  using test = recoveringWindow()
  test.window.emit("gone", crash)
  test.window.close()
  // Index 2 was "Quit" in the test above, but here the window is already gone when the answer
  // comes.
  test.dialogs[0]!.answer(2)
  // Gives a wrongly handled answer the time to leave its note; without this the check for no notes
  // would prove little.
  await settled()
  test.window.emit("gone", crash)
  expect([test.dialogs.length, test.notes]).toEqual([1, []])
})

it("exported logs tell what the window did until then, and the question comes again", async () => {
  // Only these are faked. Everything else, such as setImmediate, stays real, so that the export
  // can do its file work.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] })
  using test = recoveringWindow()
  // Desktops that follow the XDG convention look up the download folder in this file, so the
  // archive lands in the test's own folder.
  vi.stubEnv("XDG_CONFIG_HOME", test.userData)
  writeFileSync(join(test.userData, "user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${join(test.userData, "Downloads")}"`)
  const episodes: number[] = []
  setUnresponsiveObserver(({ samples }) => episodes.push(samples))
  const secrets = vi.fn(async () => ["sk-1234567890"])
  setSensitiveValues(secrets)

  test.window.emit("unresponsive")
  await vi.advanceTimersByTimeAsync(2_500)
  test.dialogs[0]!.answer(1)
  // The export runs in real time, and the second dialog appears only when it is done.
  await vi.waitUntil(() => test.dialogs.length === 2, 20_000)
  expect(test.dialogs[1]!.options).toEqual(test.dialogs[0]!.options)
  expect(readdirSync(join(test.userData, "Downloads"))).toEqual([expect.stringMatching(/^tessaret-debug-.*zip$/)])
  expect(secrets).toHaveBeenCalledOnce()
  // Exporting closes the running episode with its two samples, so the logs can contain it.
  expect(episodes).toEqual([2])

  // Sampling went on after the export: the window still hangs, and another 15 seconds complete a
  // second episode.
  await vi.advanceTimersByTimeAsync(15_000)
  expect(episodes).toHaveLength(2)
})
