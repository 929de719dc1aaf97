import type { Dialogs } from "../port/Dialogs.ts"
import type { HostTexts } from "../hostTexts.ts"
import type { HostWindow } from "../port/HostWindow.ts"
import { askForFiles, type FileAnswer, type FileQuestion } from "../system/askForFiles.ts"
import { withEnding } from "../system/withEnding.ts"
import type { DialogWindows } from "./DialogWindows.ts"
import { messageBox } from "./messageBox.ts"
import { pathDialog } from "./pathDialog.ts"

/** Files are asked for in the system's own dialogs, if it has some and a screen to show them on. */
export const chromiumDialogs = (
  windows: () => Promise<DialogWindows>,
  texts: () => HostTexts,
  headless: boolean,
): Dialogs => {
  const ask = async (owner: HostWindow | undefined, question: FileQuestion): Promise<FileAnswer> => {
    const answer = headless ? "unavailable" : await askInSystem(owner, question)
    return answer === "unavailable" ? await pathDialog(await windows(), texts(), owner, question) : answer
  }
  return {
    message: async (owner, options) => messageBox(await windows(), owner, options),
    openFiles: (owner, { title, defaultPath, multiple = false, filters = [] }) =>
      ask(owner, { kind: "files", title, defaultPath, multiple, filters }),
    openFolders: (owner, { title, defaultPath, multiple = false }) =>
      ask(owner, { kind: "folders", title, defaultPath, multiple, filters: [] }),
    saveFile: async (owner, { title, defaultPath, filters = [] }) => {
      const answer = await ask(owner, { kind: "save", title, defaultPath, multiple: false, filters })
      return answer?.[0] && withEnding(answer[0], filters)
    },
  }
}

/** The dialog goes with the window that it belongs to. */
const askInSystem = async (owner: HostWindow | undefined, question: FileQuestion) => {
  const closing = new AbortController()
  const leaveOwner = owner?.once("closed", () => closing.abort())
  const answer = await askForFiles(question, closing.signal)
  leaveOwner?.()
  return answer
}
