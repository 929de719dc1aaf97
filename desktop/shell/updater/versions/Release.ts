import { verify } from "node:crypto"
import { text } from "node:stream/consumers"
import { z } from "zod"
import type { UpdateSource } from "../updaterSettings.ts"
import { isVersion } from "./isNewer.ts"
import { receive } from "./receive.ts"

/** An archive with one version of the application for one system. */
const archiveSchema = z.object({
  /** Seen from the feed. */
  url: z.string(),
  size: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
})

const releaseSchema = z.object({
  version: z.string().refine(isVersion),
  /** By system: "linux-x64". */
  archives: z.record(z.string(), archiveSchema),
})

/** What a feed holds: a release as the text that was signed. */
const feedSchema = z.object({ release: z.string(), signature: z.string() })

export type Archive = z.infer<typeof archiveSchema>
export type Release = z.infer<typeof releaseSchema>

const MAX_FEED_BYTES = 100_000

/** Fails for whatever the owner of the key hasn't signed. */
export const readFeed = (document: string, publicKey: string): Release => {
  const { release, signature } = feedSchema.parse(JSON.parse(document))
  if (!verify(null, Buffer.from(release), publicKey, Buffer.from(signature, "base64"))) {
    throw new Error("The feed of updates has a wrong signature")
  }
  return releaseSchema.parse(JSON.parse(release))
}

/** The newest release. */
export const fetchRelease = async ({ feed, publicKey }: UpdateSource): Promise<Release> =>
  readFeed(await text(receive(feed, MAX_FEED_BYTES)), publicKey)
