import { readFile, writeFile } from "node:fs/promises"
import { buffer } from "node:stream/consumers"
import { ZipFile } from "yazl"
import type { ExportEntry } from "./collect.ts"
import { redactSecrets } from "./redactSecrets.ts"

/** Writes the archive at once, when all of it is there, so that a failure leaves no half of one. */
export const writeZip = async (
  path: string,
  entries: readonly ExportEntry[],
  secrets: readonly string[],
): Promise<void> => {
  const archive = new ZipFile()
  for (const { name, source, modified } of entries) {
    const bytes = typeof source === "string" ? await readFile(source) : source
    archive.addBuffer(Buffer.from(redactSecrets(bytes, secrets)), name, { mtime: modified })
  }
  archive.end()
  // What is left after the secrets still tells much about its user, who may not be alone on the machine.
  await writeFile(path, await buffer(archive.outputStream), { mode: 0o600 })
}
