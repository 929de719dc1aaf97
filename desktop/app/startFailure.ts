import { existsSync } from "node:fs"
import { dirname } from "node:path"
import { showAlert, type Alert } from "../host/system/showAlert.ts"
import { systemLanguages } from "../host/system/systemLanguages.ts"
import { application } from "../shell/application.ts"
import { engineFolders } from "../shell/sidecar/engineFolders.ts"
import { nativeLocale } from "../shell/texts/nativeLocale.ts"
import { formatDesktopNativeMessage } from "../shell/texts/nativeT.ts"
import { userDataFolder } from "./identity.ts"

/** SQLite's code when the memory that a database's connections share has no room on the disk. */
const noSharedMemory = 4874

/** Why a start can fail that its user can mend, by the codes of the system, of SQLite and of the host. */
const causes = [
  { codes: ["ENOSPC", "EDQUOT", 13, noSharedMemory], cause: "full" },
  { codes: ["EACCES", "EPERM", "EROFS", 8, 14], cause: "refused" },
  { codes: ["ENOTDIR", "EEXIST"], cause: "inTheWay" },
  { codes: ["NO_SCREEN"], cause: "noScreen" },
] as const

const texts = {
  en: {
    title: "Vantelo can't start",
    full: "The disk is full. Make some room on the disk that holds {{place}}, then start Vantelo again.",
    refused: "Vantelo may not write to {{place}}. Give yourself the right to write there, then start Vantelo again.",
    inTheWay: "There is a file where Vantelo needs a folder: {{place}}. Move it elsewhere, then start Vantelo again.",
    noScreen: "There is no screen to show its window on. Start Vantelo from a desktop session.",
    other: "{{reason}}\n\nStart Vantelo again. If that doesn't help, the logs in {{place}} say more.",
    missingEngine: "No deck can be generated yet",
    closed: "Vantelo had to close",
    lostWindows:
      "The browser that shows its windows has ended. Start Vantelo again. If that doesn't help, the logs in {{place}} say more.",
  },
  zh: {
    title: "Vantelo 无法启动",
    full: "磁盘已满。请在 {{place}} 所在的磁盘上腾出一些空间，然后重新启动 Vantelo。",
    refused: "Vantelo 无法写入 {{place}}。请为自己授予该位置的写入权限，然后重新启动 Vantelo。",
    inTheWay: "Vantelo 需要文件夹的位置上有一个文件：{{place}}。请将它移到别处，然后重新启动 Vantelo。",
    noScreen: "没有可以显示窗口的屏幕。请在桌面会话中启动 Vantelo。",
    other: "{{reason}}\n\n请重新启动 Vantelo。如果仍然无法启动，{{place}} 中的日志有更多信息。",
    missingEngine: "暂时无法生成演示文稿",
    closed: "Vantelo 已关闭",
    lostWindows: "显示窗口的浏览器意外退出了。请重新启动 Vantelo。如果问题仍然存在，{{place}} 中的日志有更多信息。",
  },
} as const

type Cause = (typeof causes)[number]["cause"] | "other"

interface Failure {
  readonly message?: string
  readonly code?: string
  readonly syscall?: string
  readonly errcode?: number
  readonly path?: string
  readonly dest?: string
  readonly cause?: unknown
}

/** What lies behind an error, and of which kind it is. */
const findCause = (error: unknown): { readonly cause: Cause; readonly failure: Failure } => {
  const failure = (typeof error === "object" && error ? error : { message: String(error) }) as Failure
  const { errcode = 0 } = failure
  // SQLite's codes carry details above the eight bits that tell the kind.
  const told = [isReadOnlyDisk(failure) ? "EROFS" : failure.code, errcode, errcode & 0xff]
  const known = causes.find(({ codes }) => codes.some((code) => told.includes(code)))
  return !known && failure.cause ? findCause(failure.cause) : { cause: known?.cause ?? "other", failure }
}

/** What the user reads: what happened, where, and what to do. Not every failure names its place. */
export const explainStartFailure = (
  error: unknown,
  language: keyof typeof texts = userLanguage(),
  folder = userDataFolder(),
): Alert => {
  const { cause, failure } = findCause(error)
  const path = failure.dest ?? failure.path ?? folder
  const place = cause === "inTheWay" ? nearestThere(path) : path
  const parameters = { place, reason: failure.message?.trim() }
  return { title: texts[language].title, text: formatDesktopNativeMessage(texts[language][cause], parameters) }
}

export const tellStartFailure = (error: unknown): Promise<void> => tell(explainStartFailure(error))

/** The windows are open without the engine, and can't tell what it is missing. The log holds what its user can't mend. */
export const tellMissingEngine = async (error: unknown): Promise<void> => {
  if (findCause(error).cause === "other") return
  const language = userLanguage()
  const { text } = explainStartFailure(error, language, engineFolders(process.env).data)
  const message = texts[language].missingEngine
  await application().host.dialogs.message(undefined, { type: "error", message, detail: text, buttons: ["OK"] })
}

export const tellLostWindows = (): Promise<void> => {
  const { closed, lostWindows } = texts[userLanguage()]
  return tell({ title: closed, text: formatDesktopNativeMessage(lostWindows, { place: userDataFolder() }) })
}

/** Whoever starts the application by a click sees no terminal. */
const tell = async (alert: Alert): Promise<void> => {
  console.error(`${alert.title}. ${alert.text}`)
  if (process.env["VANTELO_HEADLESS"] !== "1") await showAlert(alert)
}

/** Node makes whole paths, and says of a disk that takes no new folders that there is no such one. */
const isReadOnlyDisk = ({ code, syscall }: Failure) => code === "ENOENT" && syscall === "mkdir"

/** The system names the folder that it could not make, not the file above it. */
const nearestThere = (path: string): string =>
  existsSync(path) || dirname(path) === path ? path : nearestThere(dirname(path))

/** Pages tell the one that was chosen, once they are there. */
const userLanguage = (): keyof typeof texts => {
  const [language = Intl.DateTimeFormat().resolvedOptions().locale] = systemLanguages()
  return (nativeLocale() ?? language).startsWith("zh") ? "zh" : "en"
}
