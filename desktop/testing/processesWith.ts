import { execFileSync } from "node:child_process"

/** Every running process in whose command or environment the mark stands: its id, followed by both. */
export const processesWith = (mark: string): readonly string[] =>
  execFileSync("ps", ["axeww", "-o", "pid=,command="], { encoding: "utf8", maxBuffer: 2 ** 28 })
    .split("\n")
    .filter((line) => line.includes(mark) && !/^\s*\d+ ps axeww/.test(line))
