import { execFileSync, spawnSync } from "node:child_process"

/**
 * For the `detached` of a child, which then leads a group that can be ended as a whole. Ctrl+C in a terminal doesn't
 * reach it: this process ends its children in order by itself. On Windows `detached` would open a console window.
 */
export const ownProcessGroup = process.platform !== "win32"

/** Ends a process at once, together with all that it started. */
export const endProcessTree = (id: number): void => {
  if (process.platform === "win32") {
    spawnSync("taskkill.exe", ["/pid", String(id), "/t", "/f"], { windowsHide: true })
    return
  }
  // Some of them lead groups of their own. The process itself comes last, because it may be this one.
  for (const descendant of [...descendantsOf(id), id]) {
    endProcessGroup(descendant)
    signal(descendant)
  }
}

/** Ends what is left of the group that a process led. The process itself may be gone. */
export const endProcessGroup = (leader: number): void => {
  if (ownProcessGroup) signal(-leader)
}

const signal = (target: number) => {
  try {
    process.kill(target, "SIGKILL")
  } catch {
    // Nobody is there any more, or it never led a group.
  }
}

/** The ids of the processes that a process has started, with those that they have started. */
export const descendantsOf = (id: number, processes = listProcesses()): readonly number[] =>
  processes.filter(({ parent }) => parent === id).flatMap((child) => [child.id, ...descendantsOf(child.id, processes)])

const listProcesses = () => {
  try {
    const list = execFileSync("ps", ["-A", "-o", "pid=,ppid="], { encoding: "utf8", stdio: "pipe" })
    return Array.from(list.matchAll(/(\d+) +(\d+)/g), ([, id, parent]) => ({ id: Number(id), parent: Number(parent) }))
  } catch {
    // A small system can lack the program. What shares the group is still found.
    return []
  }
}
