import { userInfo } from "node:os"

export const resolveUserShell = (envShell: string | undefined, loginShell?: string | null): string =>
  envShell || (loginShell && loginShell !== "unknown" ? loginShell : "/bin/sh")

/** The shell in which the user would type commands. */
export const getUserShell = (): string => resolveUserShell(process.env["SHELL"], accountShell())

const accountShell = () => {
  try {
    return userInfo().shell
  } catch {
    return undefined
  }
}

/** Nushell speaks a language of its own and is left in peace. */
export const isNushell = (shell: string): boolean => /(?:^|\/)nu(?:\.exe)?$|\\nu\.exe$/i.test(shell)
