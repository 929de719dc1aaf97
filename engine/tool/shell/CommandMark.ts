/** All programs of a command inherit its mark, so that those are found too which have left its family. */
import { randomUUID } from "node:crypto"
import { readdir, readFile } from "node:fs/promises"
import * as Process from "../../foundation/process/Process.ts"

/** Goes into the command's environment. */
export interface CommandMark {
  readonly TESSARET_COMMAND: string
}

export const make = (): CommandMark => ({ TESSARET_COMMAND: randomUUID() })

/** Those of other users can't be read, and some end meanwhile. */
const environmentOf = (id: string) => readFile(`/proc/${id}/environ`, "latin1").catch(() => "")

const environments = async (): Promise<ReadonlyArray<readonly [id: string, environment: string]>> => {
  if (process.platform === "linux") {
    const ids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name))
    return Promise.all(ids.map(async (id) => [id, await environmentOf(id)] as const))
  }
  const lines = await Process.lines(["ps", "-A", "-E", "-ww", "-o", "pid=,command="], { nothrow: true })
  return lines.map((line) => [line.trim().split(" ", 1)[0]!, line])
}

/** The programs that run under this mark now. */
export const bearersOf = async ({ TESSARET_COMMAND: id }: CommandMark): Promise<ReadonlyArray<number>> =>
  (await environments())
    .filter(([, environment]) => environment.includes(`TESSARET_COMMAND=${id}`))
    .map(([program]) => Number(program))
