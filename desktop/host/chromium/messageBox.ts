import type { MessageOptions } from "../port/Dialogs.ts"
import type { HostWindow } from "../port/HostWindow.ts"
import { type DialogContent, type DialogWindows, escapeHtml } from "./DialogWindows.ts"

const signs = { info: "", warning: "⚠️ ", error: "⛔ " } as const

/** Answers the position of the pressed button. */
export const messageBox = async (
  windows: DialogWindows,
  owner: HostWindow | undefined,
  options: MessageOptions,
): Promise<number> => {
  const { buttons, defaultId = 0, cancelId = buttons.length - 1 } = options
  const answer = await windows.ask(owner, contentOf(options, defaultId, cancelId))
  return answer === undefined ? cancelId : Number(answer)
}

const contentOf = (
  { type, title, message, detail = "", buttons }: MessageOptions,
  defaultId: number,
  cancelId: number,
): DialogContent => ({
  title: title ?? message,
  width: 520,
  height: 170 + 20 * Math.min(15, Math.ceil(detail.length / 60) + detail.split("\n").length),
  body: `<main role="alertdialog" aria-labelledby="message"><h1 id="message">${signs[type]}${escapeHtml(message)}</h1>
    <p>${escapeHtml(detail)}</p></main><footer>${buttons
      .map(
        (label, id) => `<button ${id === defaultId ? 'class="default" autofocus' : ""}>${escapeHtml(label)}</button>`,
      )
      .join("")}</footer>`,
  script: `
    document.querySelectorAll("button").forEach((button, id) => { button.onclick = () => answer(id) })
    addEventListener("keydown", ({ key }) => key === "Escape" && answer(${cancelId}))`,
})
