/** The latest release of a repository, and its files. */
import { Schema } from "effect"
import { chmod } from "node:fs/promises"
import { join } from "node:path"
import * as Filesystem from "../../../foundation/filesystem/Filesystem.ts"
import * as Archive from "./Archive.ts"
import { download, getJson } from "./download.ts"
import { publisherUrl } from "./publishers.ts"

export type Machine = Pick<NodeJS.Process, "platform" | "arch">

const maybe = <S extends Schema.Constraint>(schema: S) => Schema.optional(Schema.NullOr(schema))

const Release = Schema.Struct({
  tag_name: maybe(Schema.String),
  name: maybe(Schema.String),
  assets: maybe(
    Schema.Array(
      Schema.Struct({
        name: maybe(Schema.String),
        browser_download_url: maybe(Schema.String),
        digest: maybe(Schema.String),
      }),
    ),
  ),
})

/** A file to download. Without a checksum it isn't used. */
export interface Asset {
  readonly name: string
  readonly url: string
  readonly sha256: string | undefined
}

export interface Release {
  readonly tag: string
  readonly name: string
  readonly assets: ReadonlyArray<Asset>
}

export const latestRelease = async (repository: string): Promise<Release | undefined> => {
  const answer = await getJson(publisherUrl("TESSARET_GITHUB_API_URL", `repos/${repository}/releases/latest`))
  if (answer === undefined) return undefined
  const { tag_name, name, assets } = Schema.decodeUnknownSync(Release)(answer)
  return {
    tag: tag_name ?? "",
    name: name ?? "",
    assets: (assets ?? []).flatMap(({ name, browser_download_url: url, digest }) =>
      name && url ? [{ name, url, sha256: /^sha256:(.+)$/.exec(digest ?? "")?.[1] }] : [],
    ),
  }
}

/** A name from elsewhere may be part of a path only if it leads nowhere. */
export const isPlainName = (name: string): boolean => !/[\\/\0]/.test(name) && !["", ".", ".."].includes(name)

/** Downloads an archive to `bin` and unpacks it there, or in another folder. */
export const installAsset = async (
  asset: Asset | undefined,
  bin: string,
  { folder = bin, ...options }: Archive.Options & { readonly folder?: string } = {},
): Promise<boolean> => {
  if (!asset || !isPlainName(asset.name)) return false
  if (!asset.sha256) throw new Error(`${asset.url} is offered without a checksum`)
  const archive = join(bin, asset.name)
  if (!(await download(asset.url, archive, asset.sha256))) return false
  await Archive.unpack(archive, folder, options)
  return true
}

/** The path of a program that has just been unpacked, ready to run. */
export const executableAt = async (path: string, { platform }: Machine): Promise<string | undefined> => {
  if (!(await Filesystem.exists(path))) return undefined
  if (platform !== "win32") await chmod(path, 0o755)
  return path
}
