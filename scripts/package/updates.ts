import { createPrivateKey, createPublicKey, sign } from "node:crypto"
import { readFileSync, statSync, writeFileSync } from "node:fs"
import { basename, join } from "node:path"
import { appVersion } from "../../desktop/app/identity.ts"
import { sha256OfFile } from "../../desktop/files/sha256.ts"
import type { UpdateSource } from "../../desktop/shell/updater/updaterSettings.ts"
import type { Archive, Release } from "../../desktop/shell/updater/versions/Release.ts"
import { requireStep } from "./requireStep.ts"
import { nameOf, type Target } from "./Target.ts"

/** What whoever releases has decided: where the feed will lie, and the private key that signs it. */
export interface Publisher {
  readonly feed: string
  readonly privateKey: string
}

/** Without these variables, the application doesn't update itself. Nobody could change that once it is installed. */
export const publisherIn = ({ VANTELO_UPDATE_FEED: feed, VANTELO_UPDATE_KEY: file }: NodeJS.ProcessEnv) => {
  if (!feed && !file) return undefined
  if (!feed || !file) throw new Error("VANTELO_UPDATE_FEED and VANTELO_UPDATE_KEY need each other")
  return { feed, privateKey: readFileSync(file, "utf8") }
}

export const sourceOf = ({ feed, privateKey }: Publisher): UpdateSource => {
  const publicKey = createPublicKey(createPrivateKey(privateKey))
  return { feed, publicKey: publicKey.export({ type: "spki", format: "pem" }).toString() }
}

/** Packs a version of an installable folder for those who have an older one. */
export const packUpdate = async (installable: string, target: Target, folder: string, version = appVersion) => {
  const file = join(folder, `vantelo-${version}-${nameOf(target)}.tar.gz`)
  const content = join(installable, "versions", version)
  await requireStep("The update", ["tar", "--owner=0", "--group=0", "-czf", file, "-C", content, "."])
  const archive: Archive = { url: basename(file), size: statSync(file).size, sha256: await sha256OfFile(file) }
  return { [nameOf(target)]: archive }
}

/** Lies beside the archives. Put it in place last: from then on, applications load them. */
export const writeFeed = (release: Release, { feed, privateKey }: Publisher, folder: string): void => {
  const text = JSON.stringify(release)
  const signature = sign(null, Buffer.from(text), privateKey).toString("base64")
  writeFileSync(join(folder, basename(new URL(feed).pathname)), `${JSON.stringify({ release: text, signature })}\n`)
}
