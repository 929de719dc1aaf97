/** Packages the application for the systems that are named, or for all of them: `npm run package linux windows mac`. */
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { appVersion } from "../../desktop/app/identity.ts"
import type { Archive } from "../../desktop/shell/updater/versions/Release.ts"
import { root } from "../step.ts"
import { buildBundles } from "./buildBundles.ts"
import { makeDebianPackage } from "./debianPackage.ts"
import { layOut } from "./layOut.ts"
import { makeMacApplication } from "./macApplication.ts"
import type { Target } from "./Target.ts"
import { packUpdate, publisherIn, sourceOf, writeFeed } from "./updates.ts"
import { makeWindowsInstaller } from "./windowsInstaller.ts"

interface Package {
  readonly target: Target
  readonly file: string
  readonly make: (installable: string, file: string) => Promise<void>
}

const packages: Readonly<Record<string, Package>> = {
  linux: {
    target: { platform: "linux", arch: "x64" },
    file: `vantelo_${appVersion}_amd64.deb`,
    make: makeDebianPackage,
  },
  windows: {
    target: { platform: "win32", arch: "x64" },
    file: `Vantelo-${appVersion}-setup.exe`,
    make: makeWindowsInstaller,
  },
  mac: {
    target: { platform: "darwin", arch: "arm64" },
    file: `Vantelo-${appVersion}-mac.zip`,
    make: makeMacApplication,
  },
}

const folder = join(root, "dist")
const wanted = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(packages)
const unknown = wanted.filter((name) => !(name in packages))
if (unknown.length > 0)
  throw new Error(`Unknown: ${unknown.join(", ")}. Choose from ${Object.keys(packages).join(", ")}`)

mkdirSync(folder, { recursive: true })
const publisher = publisherIn(process.env)
await buildBundles()
const archives: Record<string, Archive> = {}
for (const name of wanted) {
  const { target, file, make } = packages[name]!
  const installable = join(folder, name)
  await layOut(target, installable, publisher && sourceOf(publisher))
  if (publisher) Object.assign(archives, await packUpdate(installable, target, folder))
  await make(installable, join(folder, file))
  console.log(`✓ ${join(folder, file)}`)
}
if (publisher) writeFeed({ version: appVersion, archives }, publisher, folder)
