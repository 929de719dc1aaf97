/** Which arguments of a command are paths, in PowerShell and in cmd.exe. */
import type { Token } from "./commands.ts"

/** What leads to another folder. */
export const CWD: ReadonlySet<string> = new Set(["cd", "chdir", "popd", "pushd", "push-location", "set-location"])

const FILES: ReadonlySet<string> = new Set([
  ...CWD,
  ..."rm cp mv mkdir touch chmod chown cat".split(" "),
  ..."get-content set-content add-content copy-item move-item remove-item new-item rename-item".split(" "),
])

const CMD_FILES: ReadonlySet<string> = new Set("copy del dir erase md mkdir move rd ren rename rmdir type".split(" "))

/** In PowerShell, the value of any parameter may be a path, as that of `-Destination` is. In cmd.exe, options begin with a slash. */
export const pathArgs = ([name, ...args]: ReadonlyArray<Token>, ps: boolean): ReadonlyArray<string> => {
  const command = name?.text.toLowerCase() ?? ""
  if (!FILES.has(command) && (ps || !CMD_FILES.has(command))) return []
  const isOption = ({ type, text }: Token) => (ps ? type === "command_parameter" : /^[-/]/.test(text))
  return args.filter((arg) => !isOption(arg)).map(({ text }) => text)
}
