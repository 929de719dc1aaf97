import { join } from "node:path"
import type { Host, HostOptions } from "../Host.ts"
import { HostedApplication } from "../HostedApplication.ts"
import { hostTexts } from "../hostTexts.ts"
import { forkUtility } from "../system/forkUtility.ts"
import { keychainEncryption } from "../system/Keychain.ts"
import { openPath, openUrl, reveal } from "../system/openers.ts"
import { prefersDark } from "../system/prefersDark.ts"
import { systemLanguages } from "../system/systemLanguages.ts"
import { chromiumDialogs } from "./ChromiumDialogs.ts"
import { ChromiumShell } from "./ChromiumShell.ts"
import { readClipboardImage } from "./Clipboard.ts"
import { DialogWindows } from "./DialogWindows.ts"

/** A host on the Chromium, Chrome or Edge that the machine has. */
export const createChromiumHost = (options: HostOptions): Host => {
  const { name, id, userData, sessionData = join(userData, "browser"), crashDumps, permissions = [] } = options
  const texts = () => hostTexts(options.language?.() ?? systemLanguages()[0])
  const headless = process.env["VANTELO_HEADLESS"] === "1"

  const shell = new ChromiumShell(
    {
      windowClass: name,
      profile: sessionData,
      crashDumps,
      headless,
      debuggingPort: portOf(process.env["VANTELO_DEBUGGING_PORT"]) ?? options.debuggingPort,
      permissions,
    },
    {
      lost: (details) => app.lostWindows(details),
      pageCrashed: (window, details) => app.emit("render-process-gone", window, details),
      lastWindowClosed: () => app.quit(),
    },
  )
  const app = new HostedApplication({ name, id, userData, isPublic: !headless }, shell)

  return {
    app,
    windows: shell.windows,
    pages: shell.pages,
    channels: shell.channels,
    networkLog: shell.networkLog,
    dialogs: chromiumDialogs(async () => new DialogWindows(await shell.running()), texts, headless),
    desktop: {
      openUrl,
      openPath,
      reveal,
      prefersDark,
      readClipboardImage: async () => readClipboardImage((await shell.running()).devTools),
      // The menu bar of a Mac is the browser's, and nowhere else do its windows have one.
      setApplicationMenu: () => false,
    },
    encryption: keychainEncryption(id),
    fork: (script, forkOptions) => forkUtility(script, forkOptions, (gone) => app.emit("child-process-gone", gone)),
  }
}

const portOf = (text: string | undefined) => (text ? Number(text) : undefined)
