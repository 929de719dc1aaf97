import { resolve } from "node:path"
import { Effect } from "effect"
import type * as Plugin from "../../plugin/Plugin.ts"
import type * as Pty from "../../project/terminal/Pty.ts"

/** What a client wants of a terminal, in a folder at or below that of the project, and with what plugins add to it. */
export const newTerminal = (plugins: Plugin.Interface, directory: string, wanted: Pty.CreateInput) => {
  const cwd = resolve(directory, wanted.cwd ?? "")
  return Effect.map(plugins.trigger("shell.env", { cwd }, { env: {} }), ({ env }) => ({
    ...wanted,
    cwd,
    env: { ...wanted.env, ...env },
  }))
}
