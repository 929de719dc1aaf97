/*
 * Asks the user something in a popup window of the browser and hands back the reply as a promise.
 * The content is wrapped into a complete HTML document and opened as a `data:` address through the
 * companion. A random mark in that address tells its target from the others, so that a DevTools
 * session can be attached to it. The page replies through a binding of that session, and the end
 * of the session counts as no answer.
 */
import { randomUUID } from "node:crypto"
import type { HostWindow } from "../port/HostWindow.ts"
import { dialogManners } from "./bridgeScripts.ts"
import { type DevToolsSession, quietly } from "./DevTools.ts"
import type { RunningBrowser } from "./RunningBrowser.ts"

export interface DialogContent {
  readonly title: string
  /**
   * Markup that goes into the page as it stands, unlike the title. Plain text in it has to pass
   * through `escapeHtml` first.
   */
  readonly body: string
  /** Calls `answer(text)`, which closes the dialog. */
  readonly script: string
  readonly width: number
  readonly height: number
}

/**
 * The footer is fixed to the lower edge, so the body keeps 72px free there. Otherwise the footer
 * would cover the end of a long text.
 */
const style = `
  :root { color-scheme: light dark; font: 14px/1.45 system-ui, sans-serif }
  body { margin: 0; padding: 20px 24px 72px; overflow-wrap: anywhere }
  h1 { font-size: 15px; margin: 0 0 8px }
  p { margin: 0; white-space: pre-wrap; opacity: .8 }
  input, textarea { box-sizing: border-box; width: 100%; font: inherit; padding: 6px 8px; margin-top: 10px }
  footer { position: fixed; inset: auto 0 0; padding: 14px 24px; display: flex; justify-content: end; gap: 8px;
    background: Canvas }
  button { font: inherit; padding: 6px 16px; border-radius: 6px; border: 1px solid GrayText; background: Canvas;
    color: CanvasText }
  button.default { background: CanvasText; border-color: CanvasText; color: Canvas }
  :focus-visible { outline: 2px solid AccentColor; outline-offset: 1px }
  output { display: block; color: #c33; min-height: 1.5em; margin-top: 6px }`

/**
 * Small windows of the host's own, for what it has to ask. Each has a page and a process of its own, so it also works
 * while the application's pages hang or have crashed.
 */
export class DialogWindows {
  readonly #browser: RunningBrowser

  constructor(browser: RunningBrowser) {
    this.#browser = browser
  }

  /** What the dialog's page answered, or undefined when it was closed, or its owner was. */
  async ask(owner: HostWindow | undefined, content: DialogContent): Promise<string | undefined> {
    const { companion, devTools, targets } = this.#browser
    const { width, height } = content
    // Hexadecimal digits and hyphens survive `encodeURIComponent` unchanged, so the mark can be
    // searched for in the encoded address.
    const mark = randomUUID()
    const url = `data:text/html;charset=utf-8,${encodeURIComponent(pageOf(content, mark))}`
    const bounds = { width, height, ...centered(owner, width, height) }
    // Begun before the window is requested, because its target may be announced before
    // `createWindow` returns.
    const opened = targets.find((target) => target.url.includes(mark))
    const { id } = await companion.createWindow({ type: "popup", url, ...bounds })
    const close = () => void quietly(companion.closeWindow(id))
    // Closing the dialog ends its session, which makes `answerOf` resolve with undefined.
    const leaveOwner = owner?.once("closed", close)
    try {
      const { targetId } = await opened
      // The inner `await` is needed: without it, `finally` would close the window before anybody
      // could answer.
      return await answerOf(await devTools.attach(targetId))
    } finally {
      leaveOwner?.()
      close()
    }
  }
}

const answerOf = (dialog: DevToolsSession): Promise<string | undefined> =>
  new Promise((resolve) => {
    const edit = (command: string) => dialog.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] })
    // Two bindings arrive here. The payload of `tellHost` is the answer, that of the other one is
    // the name of an editing command, which goes back to the page as a key event without a key.
    // Only the first `resolve` counts, so repeated answers and the later close change nothing.
    dialog.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name === "tellHost") resolve(payload)
      else void quietly(edit(payload))
    })
    dialog.onClose(() => resolve(undefined))
    void quietly(dialog.send("Runtime.enable"))
    for (const name of ["tellHost", "editText"]) void quietly(dialog.send("Runtime.addBinding", { name }))
  })

/** An answer may be quicker than the host, so it is repeated until the host listens. */
const pageOf = ({ title, body, script }: DialogContent, mark: string) => `<!doctype html>
  <meta charset="utf-8"><title>${escapeHtml(title)}</title><!--${mark}--><style>${style}</style>${body}
  <script>
    const answer = (text) => globalThis.tellHost ? tellHost(String(text)) : setTimeout(answer, 10, text)
    ${script}
    ${dialogManners("editText")}
  </script>`

const centered = (owner: HostWindow | undefined, width: number, height: number) => {
  // Without `left` and `top`, the choice of a place is left to the browser.
  if (!owner || owner.isDestroyed() || owner.state() === "minimized") return {}
  const { x, y, width: ownerWidth, height: ownerHeight } = owner.bounds()
  // Centred across, but with a third of the spare height above. For an owner at 100, 50 of 1200 by
  // 800 and a dialog of 400 by 200, left is 100 + 800 / 2 = 500 and top is 50 + 600 / 3 = 250.
  return { left: Math.round(x + (ownerWidth - width) / 2), top: Math.round(y + (ownerHeight - height) / 3) }
}

/**
 * Turns `<` into `&#60;`, for example. A single pass handles all five signs, so the `&` of a new
 * reference isn't escaped again.
 */
export const escapeHtml = (text: string): string => text.replaceAll(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)
