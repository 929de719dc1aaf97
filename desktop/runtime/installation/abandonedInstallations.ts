import { randomUUID } from "node:crypto"
import { readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import { isAnotherLivingProcess } from "../../files/abandonedFiles.ts"

/** An unfinished installation tells by its name which process makes it. */
export const installationId = () => `${process.pid}-${randomUUID()}`

const unfinished = /\.install-(\d+)-(?:[0-9a-f]{8}-|\w{6}$)/

/** Removes copies whose process was ended while it made them. What can't be removed now is tried again at the next start. */
export const removeAbandonedInstallations = async (folder: string): Promise<void> => {
  const abandoned = (await readdir(folder)).filter((name) => {
    const writer = Number(unfinished.exec(name)?.[1] ?? process.pid)
    return writer !== process.pid && !isAnotherLivingProcess(writer)
  })
  await Promise.allSettled(abandoned.map((name) => rm(join(folder, name), { recursive: true, force: true })))
}
