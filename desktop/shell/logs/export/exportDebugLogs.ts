import { mkdir } from "node:fs/promises"
import { join } from "node:path"
import { application } from "../../application.ts"
import { getStore } from "../../settings/getStore.ts"
import { userFolder } from "../../system/userFolder.ts"
import { crashDumpFolder } from "../crashReporter.ts"
import { startNetLog } from "../networkLog.ts"
import { logsRoot, stamp, write } from "../runLog.ts"
import { collect, type ExportEntry } from "./collect.ts"
import { manifest } from "./manifest.ts"
import { secretsIn } from "./secretsIn.ts"
import { serverLogRoots } from "./serverLogRoots.ts"
import { spellingsOf } from "./spellingsOf.ts"
import { writeZip } from "./writeZip.ts"

/**
 * Writes what support needs to an archive in the user's Downloads folder, shows it there and answers its path. The given
 * secrets are blanked out, and so are those of the environment and of the settings.
 */
export const exportDebugLogs = async (secrets: readonly string[] = []): Promise<string> => {
  const resumeNetworkLog = await pauseNetworkLog()
  try {
    const folder = await userFolder("downloads")
    const path = join(folder, `tessaret-debug-${stamp()}.zip`)
    write("main", "exporting debug logs", { path })
    await mkdir(folder, { recursive: true })
    await writeZip(path, exportEntries(), allSecrets(secrets))
    await application().host.desktop.reveal(path)
    return path
  } finally {
    await resumeNetworkLog()
  }
}

/** The network log is complete only after its end. */
const pauseNetworkLog = async (): Promise<() => Promise<void>> => {
  const { networkLog } = application().host
  if (!networkLog.isRecording()) return async () => {}
  await networkLog.stop().catch(report("failed to stop net log"))
  return () => startNetLog().catch(report("failed to restart net log"))
}

const report = (message: string) => (error: unknown) => write("network", message, { error }, "error")

const exportEntries = (): readonly ExportEntry[] => [
  { name: "manifest.json", source: Buffer.from(JSON.stringify(manifest(), null, 2)), modified: new Date() },
  ...collect(logsRoot(), "desktop"),
  ...serverLogRoots().flatMap((root, index) => collect(root, `server-${index + 1}`)),
  ...collect(crashDumpFolder(application().userData), "crashpad"),
]

/** Longer ones first: a secret that begins with another would otherwise leave its end behind. */
const allSecrets = (given: readonly string[]): readonly string[] => {
  const settings = getStore()
  const stored = Object.fromEntries(settings.keys().map((key) => [key, settings.get(key)]))
  const known = [...given, ...secretsIn(process.env), ...secretsIn(stored)]
  return [...new Set(known.flatMap(spellingsOf))].toSorted((one, other) => other.length - one.length)
}
