import { vi } from "vitest"
import type { ApplicationEvents, Host, HostWindow } from "../../host/Host.ts"
import { Emitter } from "../../host/Emitter.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { setApplication } from "../application.ts"
import { openRunDirectory } from "../logs/runLog.ts"

/**
 * The application in a folder of its own, on a host that takes notes of what it is asked for:
 * `using application = testApplication()`.
 */
export const testApplication = () => {
  const folder = temporaryFolder()
  // Logs go to the console too.
  const consoleOutput = vi.spyOn(process.stdout, "write").mockReturnValue(true)
  const notes: string[] = []
  const note = async (text: string) => void notes.push(text)
  // The host and the caller share this array: a window that a test pushes here is at once among
  // those the host lists.
  const windows: HostWindow[] = []
  let recording = false

  const host = {
    app: Object.assign(new Emitter<ApplicationEvents>(), {
      versions: { node: process.versions.node },
      registerScheme: async () => true,
    }),
    windows: { all: () => windows, focused: () => windows.find((window) => window.isFocused()) },
    desktop: {
      openUrl: (url: string) => note(`open ${url}`),
      reveal: (path: string) => note(`reveal ${path}`),
      prefersDark: () => false,
    },
    networkLog: {
      isRecording: () => recording,
      // The note is taken at once, but `isRecording` changes when the promise settles, so a test
      // has to await the call first.
      start: (file: string) => note(`record ${file}`).then(() => void (recording = true)),
      stop: () => note("stop recording").then(() => void (recording = false)),
    },
  }
  setApplication({
    host: host as unknown as Host,
    name: "Vantelo",
    version: "0.1.0",
    packaged: false,
    userData: folder.path,
  })
  return {
    userData: folder.path,
    notes,
    windows,
    // The folder goes last, once nothing global refers to the application any more. Output stays
    // muted until both resets are done.
    [Symbol.dispose]: () => {
      openRunDirectory(undefined)
      setApplication(undefined)
      consoleOutput.mockRestore()
      folder[Symbol.dispose]()
    },
  }
}
