import { spawn } from "node:child_process"
import { once } from "node:events"
import { ownProcessGroup } from "../../process/processTree.ts"

export interface Alert {
  readonly title: string
  readonly text: string
}

type Command = readonly [program: string, ...values: string[]]

const appleScript = `
on run {title, message}
  display alert title message message as critical
end run`

const windowsScript = `
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.MessageBox]::Show($env:ALERT_TEXT, $env:ALERT_TITLE, 'OK', 'Error')`

const programs: Partial<Record<NodeJS.Platform, readonly ((alert: Alert) => Command)[]>> = {
  linux: [
    ({ title, text }) => ["zenity", "--error", "--no-markup", "--width=420", `--title=${title}`, `--text=${text}`],
    ({ title, text }) => ["kdialog", "--title", title, "--error", text],
    ({ title, text }) => ["notify-send", "--urgency=critical", title, text],
    ({ title, text }) => ["xmessage", "-center", `${title}\n\n${text}`],
  ],
  darwin: [({ title, text }) => ["osascript", "-e", appleScript, title, text]],
  win32: [() => ["powershell.exe", "-NoProfile", "-NonInteractive", "-STA", "-Command", windowsScript]],
}

/** Tells the user something when the application has no window for it. It stays there when this process ends. */
export const showAlert = async (alert: Alert): Promise<void> => {
  for (const command of programs[process.platform] ?? []) if (await starts(command(alert), alert)) return
}

const starts = async ([program, ...values]: Command, { title, text }: Alert): Promise<boolean> => {
  const env = { ...process.env, ALERT_TITLE: title, ALERT_TEXT: text }
  const dialog = spawn(program, values, { env, detached: ownProcessGroup, stdio: "ignore", windowsHide: true })
  try {
    await once(dialog, "spawn")
    dialog.unref()
    return true
  } catch {
    return false
  }
}
