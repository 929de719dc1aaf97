import { stripVTControlCharacters } from "node:util"
import type { CommandResult } from "./runCommand.ts"

const longest = 500

/** What a program said, short enough for a message. */
export const summaryOf = ({ stdout, stderr }: Pick<CommandResult, "stdout" | "stderr">): string =>
  clean(stderr) || clean(stdout)

const clean = (text: string) => stripVTControlCharacters(text).trim().slice(-longest)

export const firstLine = (text: string): string | undefined => text.trim().split(/\r?\n/)[0]?.trim() || undefined

/** One word of a shell's command, exactly as given. */
export const shellWord = (text: string): string => `'${text.replaceAll("'", `'\\''`)}'`
