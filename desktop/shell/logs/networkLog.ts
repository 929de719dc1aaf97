import { join } from "node:path"
import { application } from "../application.ts"
import { currentLogRunDirectory, write } from "./runLog.ts"

export const NET_LOG_SIZE = 20 * 1024 * 1024

let path: string | undefined

/** The file of this run's network log, from its first start on. */
export const networkLogPath = (): string | undefined => path

/** Records the traffic of the windows. Fails if that can't be; the caller goes on without. */
export const startNetLog = async (): Promise<void> => {
  const { networkLog } = application().host
  const folder = currentLogRunDirectory()
  if (networkLog.isRecording() || folder === undefined) return
  const file = join(folder, "network.netlog")
  await networkLog.start(file, { maxBytes: NET_LOG_SIZE })
  path = file
  write("network", "net log started", { path })
}
