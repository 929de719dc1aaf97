import { spawn } from "node:child_process"
import { once } from "node:events"
import { existsSync } from "node:fs"
import { application } from "../../shell/application.ts"

/**
 * Opens a file or folder with a program, or with the one that the user has chosen for it. Answers what went wrong, empty
 * on success; a program that fails makes this fail.
 */
export const openPath = async (path: string, program?: string | null): Promise<string> => {
  if (!program) return application().host.desktop.openPath(path)
  const [command, ...values] = process.platform === "darwin" ? ["open", "-a", program, path] : [program, path]
  const [code] = (await once(spawn(command!, values, { stdio: "ignore" }), "exit")) as [number | null]
  if (code !== 0) throw new Error(`${program} could not open ${path}`)
  return ""
}

/** Shows a file in the file manager, if it is there. */
export const revealPath = async (path: string): Promise<boolean> => {
  if (!existsSync(path)) return false
  await application().host.desktop.reveal(path)
  return true
}

export const readClipboardImage = async () => {
  const image = await application().host.desktop.readClipboardImage()
  return image ? { buffer: image.png, width: image.width, height: image.height } : null
}
