/** A program that rewrites a file as its language wants it. */
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type { Means } from "../Means.ts"

/** A program and its arguments, in which "$FILE" stands for the file. */
export type Command = readonly [string, ...ReadonlyArray<string>]

export interface Surroundings extends Pick<InstanceContext, "directory" | "worktree"> {
  readonly experimentalOxfmt: boolean
  readonly packageExecutable: Means["packageExecutable"]
}

export interface Formatter {
  readonly name: string
  /** With their dots, and in the spelling that files have. */
  readonly extensions: ReadonlyArray<string>
  readonly environment?: Readonly<Record<string, string>> | undefined
  /** How to run it in these surroundings; nothing if it isn't installed, or the project doesn't use it. */
  readonly find: (surroundings: Surroundings) => Promise<Command | undefined>
}
