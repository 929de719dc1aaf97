import { execFileSync } from "node:child_process"
import { appendFileSync, mkdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "./temporaryFolder.ts"

/** A disk of its own that can be filled to the last byte, which only the system's administrator gets. */
export const smallDisk = () => {
  const folder = temporaryFolder()
  try {
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=400m", "tmpfs", folder.path], { stdio: "ignore" })
  } catch (failure) {
    folder[Symbol.dispose]()
    throw failure
  }
  const home = join(folder.path, "home")
  const filler = join(folder.path, "filler")
  mkdirSync(home)
  return {
    home,
    fill: () => {
      for (const size of [2 ** 20, 2 ** 12]) appendUntilFull(filler, Buffer.alloc(size))
    },
    free: () => rmSync(filler),
    [Symbol.dispose]: () => {
      execFileSync("umount", ["--lazy", folder.path])
      folder[Symbol.dispose]()
    },
  }
}

const appendUntilFull = (file: string, block: Buffer) => {
  try {
    for (;;) appendFileSync(file, block)
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== "ENOSPC") throw failure
  }
}

export const canHaveSmallDisk = (): boolean => {
  try {
    smallDisk()[Symbol.dispose]()
    return true
  } catch {
    return false
  }
}
