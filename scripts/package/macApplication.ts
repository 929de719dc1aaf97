import { createWriteStream, globSync, mkdirSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { pipeline } from "node:stream/promises"
import { ZipFile } from "yazl"
import { APP_IDS, APP_NAMES, appVersion } from "../../desktop/app/identity.ts"
import { icnsOf } from "./icons.ts"

const description = `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
  <key>CFBundleName</key><string>${APP_NAMES.prod}</string>
  <key>CFBundleIdentifier</key><string>${APP_IDS.prod}</string>
  <key>CFBundleExecutable</key><string>vantelo</string>
  <key>CFBundleIconFile</key><string>vantelo</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${appVersion}</string>
  <key>CFBundleVersion</key><string>${appVersion}</string>
  <key>LSMinimumSystemVersion</key><string>13.0</string>
</dict></plist>
`

/** Makes an application of an installable folder, and zips it. */
export const makeMacApplication = async (installable: string, file: string): Promise<void> => {
  const application = join(dirname(file), `${APP_NAMES.prod}.app`)
  const contents = join(application, "Contents")
  rmSync(application, { recursive: true, force: true })
  mkdirSync(join(contents, "Resources"), { recursive: true })
  renameSync(installable, join(contents, "MacOS"))
  writeFileSync(join(contents, "Info.plist"), description)
  writeFileSync(join(contents, "Resources/vantelo.icns"), await icnsOf())
  await zip(application, file)
  rmSync(application, { recursive: true })
}

/** With the modes of the files, for programs have to stay programs. */
const zip = async (folder: string, file: string) => {
  const archive = new ZipFile()
  for (const path of globSync("**", { cwd: folder })) {
    const { mode, mtime } = statSync(join(folder, path))
    if (statSync(join(folder, path)).isFile()) {
      archive.addFile(join(folder, path), join(basename(folder), path), { mode, mtime })
    }
  }
  archive.end()
  await pipeline(archive.outputStream, createWriteStream(file))
}
