/*
 * Takes a snapshot of the process, the host and the places of all logs as one plain object, read
 * afresh at each call. The export stores it as `manifest.json` in the archive.
 */
import { application } from "../../application.ts"
import { crashDumpFolder } from "../crashReporter.ts"
import { networkLogPath } from "../networkLog.ts"
import { currentLogRunDirectory, logsRoot } from "../runLog.ts"
import { serverLogRoots } from "./serverLogRoots.ts"

/** What runs here, and where the files of the archive come from. */
export const manifest = () => {
  // `currentRun` is undefined before logging starts and `netLog` before a network log has; JSON
  // then leaves the field out.
  const { host, name, version, packaged, userData } = application()
  return {
    generated: new Date().toISOString(),
    version,
    name,
    packaged,
    platform: process.platform,
    arch: process.arch,
    versions: host.app.versions,
    uptime: process.uptime(),
    userData,
    logs: logsRoot(),
    currentRun: currentLogRunDirectory(),
    crashDumps: crashDumpFolder(userData),
    serverLogs: serverLogRoots(),
    netLog: networkLogPath(),
  }
}
