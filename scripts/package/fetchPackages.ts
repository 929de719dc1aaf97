import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { root, run } from "../step.ts"
import { nameOf, type Target } from "./Target.ts"

/** The packages for one system, in the folders of this project, and its Node. */
export interface FetchedPackages {
  readonly root: string
  readonly node: string
}

const lockFile = join(root, "package-lock.json")
const { version } = JSON.parse(readFileSync(join(root, "node_modules/node/package.json"), "utf8")) as {
  version: string
}

/** The packages that hold Node's program and nothing else. */
const nodePackages: Readonly<Record<Target["platform"], string>> = {
  linux: "node-linux",
  win32: "node-win",
  darwin: "node-bin-darwin",
}

/** Those of this machine are there. Others come from the registry, as the lock file has them. */
export const fetchPackages = async (target: Target): Promise<FetchedPackages> => {
  if (target.platform === process.platform && target.arch === process.arch) return { root, node: process.execPath }
  const folder = join(root, ".cache", "packages", nameOf(target))
  const nodePackage = `${nodePackages[target.platform]}-${target.arch}`
  await installOnce(folder, async () => {
    copyManifests(folder)
    await npm(target, ["ci", "--omit=dev", "--prefix", folder])
    await npm(target, ["install", "--force", "--prefix", join(folder, "node"), `${nodePackage}@${version}`])
  })
  const program = target.platform === "win32" ? "node.exe" : "node"
  return { root: folder, node: join(folder, "node", "node_modules", nodePackage, "bin", program) }
}

const installOnce = async (folder: string, install: () => Promise<void>) => {
  const stamp = join(folder, ".installed-from")
  const lock = readFileSync(lockFile, "utf8")
  if (existsSync(stamp) && readFileSync(stamp, "utf8") === lock) return
  rmSync(folder, { recursive: true, force: true })
  await install()
  writeFileSync(stamp, lock)
}

const copyManifests = (folder: string) => {
  for (const file of ["package.json", "package-lock.json", ".npmrc", ...globSync("*/package.json", { cwd: root })]) {
    mkdirSync(dirname(join(folder, file)), { recursive: true })
    cpSync(join(root, file), join(folder, file))
  }
}

/** Without the scripts of packages, which would run for this system. */
const npm = async ({ platform, arch }: Target, values: readonly string[]) => {
  const options = [`--os=${platform}`, `--cpu=${arch}`, "--ignore-scripts", "--loglevel=error"]
  const command = ["npm", "exec", "--yes", `--package=node@${version}`, "--", "npm", ...values, ...options] as const
  const isInstalled = await run({ name: "packages", command })
  if (!isInstalled) throw new Error(`The packages for ${platform}-${arch} could not be installed`)
}
