import { spawn } from "node:child_process"

/** Its input ends with the engine, unless the engine calls it off before. */
const wait = `trap "" HUP INT TERM; read -r line || exec "$@"`

/**
 * Has what this process starts end with it, also when it is killed. A shell waits for that, which costs next to nothing.
 * Returns how to call it off.
 */
export const endWhenKilled = (): (() => void) => {
  if (process.platform === "win32") return () => {}
  const [, program = ""] = process.argv
  const cleaning = [process.execPath, program, "end abandoned"]
  const shell = spawn("/bin/sh", ["-c", wait, "sh", ...cleaning], { stdio: ["pipe", "ignore", "inherit"] })
  // Without a shell, the engine does its work nevertheless.
  shell.on("error", () => {})
  return () => void shell.kill("SIGKILL")
}
