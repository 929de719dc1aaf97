import { name, ps } from "./kinds.ts"

/** A script passes it on as it is written: its variables and quotes are for the command's own run. */
const quoted = (command: string) => `'${command.replaceAll("'", `'\\''`)}'`

/** Whatever the user's files print or how they end doesn't matter to the command. */
const read = (file: string) => `[[ -f ${file} ]] && source ${file} >/dev/null 2>&1 || true`

const inUsersShell = (...preparation: ReadonlyArray<string>) => {
  return (command: string, cwd: string) => {
    const script = [...preparation, `cd -- "$1"`, `eval ${quoted(command)}`].join("\n")
    return ["-l", "-c", script, "tessaret", cwd]
  }
}

const byName: Partial<Record<string, (command: string, cwd: string) => ReadonlyArray<string>>> = {
  bash: inUsersShell("shopt -s expand_aliases", read("~/.bashrc")),
  zsh: inUsersShell(read("~/.zshenv"), read(`"\${ZDOTDIR:-$HOME}/.zshrc"`)),
  cmd: (command) => ["/c", command],
}

/** Runs one command line in a shell, with the aliases and variables that the user has there. */
export const args = (file: string, command: string, cwd: string): ReadonlyArray<string> =>
  byName[name(file)]?.(command, cwd) ?? (ps(file) ? ["-NoProfile", "-Command", command] : ["-c", command])
