/** How a server's program is found, and installed where that is allowed. */
import { readdir } from "node:fs/promises"
import { join } from "node:path"
import { which } from "../../file/which.ts"
import * as Filesystem from "../../foundation/filesystem/Filesystem.ts"
import type { Means } from "../Means.ts"
import { installOnce } from "./install/installOnce.ts"
import { output, run } from "./launch.ts"

/** The path of a program. */
export type Find = (root: string, means: Means) => Promise<string | undefined>

export const ifThere = async (path: string): Promise<string | undefined> =>
  (await Filesystem.exists(path)) ? path : undefined

export const onPath =
  (...names: ReadonlyArray<string>): Find =>
  async () =>
    names.map(which).find((path) => path !== undefined)

export const orElse =
  (...ways: ReadonlyArray<Find>): Find =>
  async (root, means) => {
    for (const find of ways) {
      const path = await find(root, means)
      if (path !== undefined) return path
    }
    return undefined
  }

export const unlessForbidden =
  (install: Find): Find =>
  async (root, means) =>
    means.flags.disableLspDownload ? undefined : install(root, means)

/** The program of a package, where the user has none of his own. */
export const orFromPackage = (program: string, pkg: string, name?: string): Find =>
  orElse(
    onPath(program),
    unlessForbidden((_, { packageExecutable }) => packageExecutable(pkg, name)),
  )

interface Installation {
  readonly find: Find
  /** Programs without which there is no use in trying. */
  readonly needs?: ReadonlyArray<string>
  readonly install: (bin: string) => Promise<string | undefined>
}

export const orInstalled = (name: string, { find, needs = [], install }: Installation): Find =>
  orElse(
    find,
    unlessForbidden(async (root, means) => {
      if (needs.some((program) => which(program) === undefined)) return undefined
      const { bin } = means
      return installOnce(
        name,
        bin,
        () => find(root, means),
        () => install(bin),
      )
    }),
  )

const inBin = (bin: string, name: string) => join(bin, process.platform === "win32" ? `${name}.exe` : name)

/** Has another language's own installer put the program into the engine's folder. */
export const installWith =
  (program: string, command: (bin: string) => ReadonlyArray<string>, env?: (bin: string) => Record<string, string>) =>
  async (bin: string): Promise<string | undefined> =>
    (await run(command(bin), { env: env?.(bin) })) ? inBin(bin, program) : undefined

/** One that was unpacked earlier counts too, whatever its version. */
export const findClangd: Find = orElse(
  onPath("clangd"),
  (_, { bin }) => ifThere(inBin(bin, "clangd")),
  async (_, { bin }) => {
    const folders = (await readdir(bin).catch(() => [])).filter((name) => name.startsWith("clangd_"))
    const programs = await Promise.all(folders.map((name) => ifThere(inBin(join(bin, name, "bin"), "clangd"))))
    return programs.find((path) => path !== undefined)
  },
)

/** Apple's tools know where theirs are. */
export const findWithXcode =
  (program: string): Find =>
  async () => {
    const xcrun = which("xcrun")
    if (xcrun === undefined) return undefined
    const { code, text } = await output([xcrun, "--find", program])
    return code === 0 ? text.trim() || undefined : undefined
  }
