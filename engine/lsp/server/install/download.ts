/** Files from a publisher. What isn't as it was announced never gets to be used. */
import { createHash, type Hash } from "node:crypto"
import { rm } from "node:fs/promises"
import * as Filesystem from "../../../foundation/filesystem/Filesystem.ts"
import { boundedFetch } from "../../../foundation/network/boundedFetch.ts"

const request = boundedFetch({ headerTimeout: 30_000, timeout: 15 * 60_000 })

/** Nothing if the publisher refuses. */
const get = async (url: string): Promise<Response | undefined> => {
  const response = await request(url)
  if (response.ok) return response
  await response.body?.cancel()
  return undefined
}

export const getJson = async (url: string): Promise<unknown> => (await get(url))?.json()

export const getText = async (url: string): Promise<string | undefined> => (await get(url))?.text()

async function* noting(hash: Hash, pieces: AsyncIterable<Uint8Array>) {
  for await (const piece of pieces) {
    hash.update(piece)
    yield piece
  }
}

/** Tells whether the file is there. One that hasn't the checksum `sha256` is a failure. */
export const download = async (url: string, path: string, sha256?: string): Promise<boolean> => {
  const body = (await get(url))?.body
  if (!body) return false
  const hash = createHash("sha256")
  let isWhole = false
  try {
    await Filesystem.writeStream(path, noting(hash, body))
    isWhole = sha256 === undefined || hash.digest("hex") === sha256.toLowerCase()
    if (!isWhole) throw new Error(`${url} isn't what its checksum says`)
    return true
  } finally {
    if (!isWhole) await rm(path, { force: true })
  }
}

/** The checksum in a file of them, for the file of this name; or the only one that there is. */
export const checksumIn = (text: string | undefined, name: string): string | undefined => {
  const sums = (text ?? "").split("\n").flatMap((line) => {
    const [, sum, file] = /^([0-9a-f]{64})(?:\s+\*?(\S+))?\s*$/i.exec(line) ?? []
    return sum === undefined ? [] : [{ sum, file }]
  })
  return (sums.find(({ file }) => file === name) ?? (sums.length === 1 ? sums[0] : undefined))?.sum
}
