/** A package registry for tests. It listens on this machine only. */
import { execFileSync } from "node:child_process"
import { createHash } from "node:crypto"
import { once } from "node:events"
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

export interface Manifest {
  readonly name: string
  readonly version: string
  readonly [field: string]: unknown
}

const archiveOf = async (manifest: Manifest, files: Readonly<Record<string, string>>): Promise<Buffer> => {
  const folder = await mkdtemp(join(tmpdir(), "package-"))
  try {
    for (const [path, text] of Object.entries({ "package.json": JSON.stringify(manifest), ...files })) {
      const file = join(folder, "package", path)
      await mkdir(dirname(file), { recursive: true })
      await writeFile(file, text)
    }
    return execFileSync("tar", ["-cz", "package"], { cwd: folder })
  } finally {
    await rm(folder, { recursive: true })
  }
}

/** `folder` takes what the package manager keeps for itself. */
export const open = async (folder: string) => {
  const archives = new Map<string, Buffer>()
  const documents = new Map<string, { "dist-tags": { latest: string }; versions: Record<string, object> }>()
  const requests: Array<string> = []
  const held = new Map<string, (response: ServerResponse) => void>()

  const server = createServer(({ url = "" }, response) => {
    const path = decodeURIComponent(url)
    requests.push(path)
    const answer = archives.get(path) ?? JSON.stringify(documents.get(path.slice(1)))
    const hold = held.get(path)
    held.delete(path)
    if (hold) hold(response)
    else response.writeHead(answer ? 200 : 404).end(answer)
  })
  server.listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const pathOf = ({ name, version }: Manifest) => `/${name}/-/${version}.tgz`

  return {
    /** Every path that was asked for. */
    requests,
    /** For the processes that shall use this registry, and no settings of the user. */
    env: {
      npm_config_registry: address,
      npm_config_cache: join(folder, "npm-cache"),
      npm_config_userconfig: join(folder, "user-npmrc"),
      npm_config_globalconfig: join(folder, "global-npmrc"),
    },
    /** The version that is published last is the latest. */
    publish: async (manifest: Manifest, files: Readonly<Record<string, string>> = {}) => {
      const { name, version } = manifest
      const archive = await archiveOf(manifest, files)
      const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`
      const published = { ...manifest, dist: { tarball: address + pathOf(manifest), integrity } }
      archives.set(pathOf(manifest), archive)
      const versions = { ...documents.get(name)?.versions, [version]: published }
      documents.set(name, { "dist-tags": { latest: version }, versions })
    },
    /** Keeps the next download of this package waiting. Resolves when somebody asks for it, with the means to answer. */
    hold: (manifest: Manifest) =>
      new Promise<() => void>((resolve) => {
        const path = pathOf(manifest)
        held.set(path, (response) => resolve(() => void response.end(archives.get(path))))
      }),
    close: async () => {
      server.closeAllConnections()
      server.close()
      await once(server, "close")
    },
  }
}

export type LoopbackRegistry = Awaited<ReturnType<typeof open>>
