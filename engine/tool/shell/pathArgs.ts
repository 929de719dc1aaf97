/** Which arguments of a command are paths. */
import type { Token } from "./commands.ts"

export const CWD: ReadonlySet<string> = new Set(["cd", "chdir", "popd", "pushd", "push-location", "set-location"])

const FILES: ReadonlySet<string> = new Set([
  ...CWD,
  ..."rm cp mv mkdir touch chmod chown cat".split(" "),
  ..."get-content set-content add-content copy-item move-item remove-item new-item rename-item".split(" "),
])

const CMD_FILES: ReadonlySet<string> = new Set("copy del dir erase md mkdir move rd ren rename rmdir type".split(" "))

export const takesPaths = (command: string, isCmd: boolean): boolean =>
  FILES.has(command) || (isCmd && CMD_FILES.has(command))

interface Shell {
  readonly ps: boolean
  readonly isCmd: boolean
}

/** In PowerShell, the value of any parameter may be a path, as that of `-Destination` is. */
export const pathArgs = ([command, ...args]: ReadonlyArray<Token>, { ps, isCmd }: Shell): ReadonlyArray<string> => {
  const isOption = ({ type, text }: Token) =>
    ps
      ? type === "command_parameter"
      : text.startsWith("-") || (isCmd && text.startsWith("/")) || (command?.text === "chmod" && text.startsWith("+"))
  return args.flatMap((arg) => {
    if (!isOption(arg)) return [arg.text]
    // As in `cp --target-directory=/etc a`.
    const value = ps ? undefined : /^--[\w-]+=(.+)$/s.exec(arg.text)?.[1]
    return value === undefined ? [] : [value]
  })
}
