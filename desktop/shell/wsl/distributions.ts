/*
 * Asks `wsl` for its installed and its online distributions and turns the printed tables into
 * objects. Both go through `list`, which throws on a failed command, so the parsers see only
 * output of successful ones. Rows that don't fit the expected shape are dropped silently.
 */
import { nativeT } from "../texts/nativeT.ts"
import { summaryOf } from "./commandTexts.ts"
import type { CommandOptions } from "./runCommand.ts"
import { runWsl } from "./runWsl.ts"

export interface InstalledDistro {
  /** As `wsl -d` takes it. */
  readonly name: string
  /**
   * As printed by `wsl`, so its language may vary.
   */
  readonly state: string
  readonly version: number
  readonly isDefault: boolean
}

export interface OnlineDistro {
  readonly name: string
  /** For people. */
  readonly label: string
}

export const listInstalledWslDistros = async (options?: CommandOptions): Promise<readonly InstalledDistro[]> =>
  parseInstalled(await list("--verbose", "desktop.wsl.error.listInstalled", options))

export const listOnlineWslDistros = async (options?: CommandOptions): Promise<readonly OnlineDistro[]> =>
  parseOnline(await list("--online", "desktop.wsl.error.listOnline", options))

const list = async (
  kind: string,
  complaint: "desktop.wsl.error.listInstalled" | "desktop.wsl.error.listOnline",
  options?: CommandOptions,
) => {
  const result = await runWsl(["--list", kind], options)
  if (result.code !== 0) throw new Error(summaryOf(result) || nativeT(complaint))
  return result.stdout
}

/** Only the rows end with a number, whatever the language of the heading. */
export const parseInstalled = (text: string): readonly InstalledDistro[] =>
  text.split(/\r?\n/).flatMap((row) => {
    // Two spaces or more end the name, so single ones may occur inside it. "* Ubuntu    Running
    // 2" gives the mark "*", "Ubuntu", "Running" and "2".
    const [, mark, name, state, version] = /^\s*(\*?)\s*(\S.*?)\s{2,}(\S.*?)\s+(\d)\s*$/.exec(row) ?? []
    return name && state ? { name, state, version: Number(version), isDefault: mark === "*" } : []
  })

/** An explanation comes first, then an empty line, the heading and the rows. */
export const parseOnline = (text: string): readonly OnlineDistro[] => {
  // Trimming keeps trailing empty lines from forming the last block. The heading is skipped by
  // position.
  const [, ...rows] =
    text
      .trim()
      .split(/\r?\n\s*\r?\n/)
      .at(-1)
      ?.split(/\r?\n/) ?? []
  return rows.flatMap((row) => {
    // The name ends at the first space and the label takes the rest: "Debian    Debian GNU/Linux"
    // gives "Debian" and "Debian GNU/Linux".
    const [, name, label] = /^\*?\s*(\S+)\s+(\S.*?)\s*$/.exec(row) ?? []
    return name && label ? { name, label } : []
  })
}
