/*
 * Tries the loading, choosing and removing of versions on real folders, with archives packed by
 * `tar` and servers on this machine. `installed` lays out a folder with one version, `pack` makes
 * an archive with matching size and hash, and `serve` answers each request as the test wants, so
 * that a download can go wrong in a chosen way. The last tests check which folders are accepted
 * and which feeds count as signed.
 */
import { fork } from "node:child_process"
import { generateKeyPairSync, sign } from "node:crypto"
import { once } from "node:events"
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { expect, it } from "vitest"
import { sha256 } from "../../../files/sha256.ts"
import { runProgram } from "../../../process/runProgram.ts"
import { temporaryFolder } from "../../../testing/temporaryFolder.ts"
import { receive } from "./receive.ts"
import { fetchRelease, type Release } from "./Release.ts"
import { Versions } from "./Versions.ts"

/**
 * Has what `Versions.around` asks for: a parent folder named `versions`, and the file `current`
 * beside it. Without either it would return undefined.
 */
const installed = () => {
  const folder = temporaryFolder()
  const own = join(folder.path, "versions", "0.1.0")
  mkdirSync(own, { recursive: true })
  writeFileSync(join(folder.path, "current"), "0.1.0\n")
  return {
    path: folder.path,
    own,
    versions: Versions.around(own)!,
    there: () => readdirSync(join(folder.path, "versions")),
    [Symbol.dispose]: () => folder[Symbol.dispose](),
  }
}

/** A version that holds one file, packed. */
const pack = async (folder: string) => {
  const content = join(folder, "content")
  mkdirSync(content)
  writeFileSync(join(content, "program"), "new")
  // Packed from inside `content`, so that the program lands directly in the version's folder when
  // unpacked.
  await runProgram(["tar", "-czf", join(folder, "a.tar.gz"), "-C", content, "."])
  const bytes = readFileSync(join(folder, "a.tar.gz"))
  return { bytes, archive: { url: "a.tar.gz", size: bytes.length, sha256: sha256(bytes) } }
}

const serve = async (answer: (response: ServerResponse) => void) => {
  // Port 0 lets the system choose a free one, so the address can be read only once the server
  // listens.
  const server = createServer((_, response) => answer(response)).listen(0, "127.0.0.1")
  await once(server, "listening")
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  return {
    url,
    [Symbol.dispose]: () => {
      // Some answers are never ended, and `close` alone would leave their connections open.
      server.closeAllConnections()
      server.close()
    },
  }
}

it("a new version lies beside the old one until it is chosen, and the old one goes when nobody needs it", async () => {
  using home = installed()
  using source = temporaryFolder()
  const { bytes, archive } = await pack(source.path)
  using server = await serve((response) => response.end(bytes))
  await home.versions.add("0.10.0", server.url, archive)
  expect(readFileSync(join(home.path, "versions/0.10.0/program"), "utf8")).toBe("new")
  // `add` doesn't touch `current`. Only `select` changes what the launcher starts.
  expect(readFileSync(join(home.path, "current"), "utf8")).toBe("0.1.0\n")
  home.versions.select("0.10.0")
  expect(readFileSync(join(home.path, "current"), "utf8")).toBe("0.10.0\n")
  await home.versions.removeOlderThan("0.10.0")
  expect(home.there()).toEqual(["0.10.0"])
})

// Each row fails elsewhere. The short and the changed archive arrive in order but have the wrong
// hash, the broken connection makes reading the body throw, the doubled bytes exceed `size` before
// any end comes, and 404 is refused before the body is read.
it.each<[string, (bytes: Buffer, response: ServerResponse) => void]>([
  ["is cut off", (bytes, response) => response.end(bytes.subarray(0, 60))],
  ["breaks", (bytes, response) => response.write(bytes.subarray(0, 60), () => response.destroy())],
  ["was changed", (bytes, response) => response.end(Buffer.from(bytes).fill(0, 40, 50))],
  ["never ends", (bytes, response) => response.write(Buffer.concat([bytes, bytes]))],
  ["is missing", (_, response) => response.writeHead(404).end()],
])("a download that %s leaves nothing behind", async (_, answer) => {
  using home = installed()
  using source = temporaryFolder()
  const { bytes, archive } = await pack(source.path)
  using server = await serve((response) => answer(bytes, response))
  await expect(home.versions.add("0.2.0", server.url, archive)).rejects.toThrow()
  expect(home.there()).toEqual(["0.1.0"])
})

it("a server that falls silent isn't waited for", async () => {
  using server = await serve((response) => response.write("a"))
  const read = async () => {
    // A generator does nothing until it is read. The single byte stays below the limit of 10 and
    // restarts the clock, then 100 milliseconds of silence abort the request.
    for await (const _ of receive(server.url, 10, 100));
  }
  await expect(read()).rejects.toThrow("has fallen silent")
})

it("whoever is killed while loading loads it again", async () => {
  using home = installed()
  using source = temporaryFolder()
  const { bytes, archive } = await pack(source.path)
  const begun = Promise.withResolvers<void>()
  // `add` makes its folder before it asks the server, so `.unfinished` exists by the time these
  // bytes are sent.
  using slow = await serve((response) => response.write(bytes.subarray(0, 60), () => begun.resolve()))
  const module = JSON.stringify(join(import.meta.dirname, "Versions.ts"))
  const script = join(source.path, "load.mjs")
  writeFileSync(
    script,
    `const { Versions } = await import(${module})
    await Versions.around(process.argv[2]).add("0.2.0", ${JSON.stringify(slow.url)}, ${JSON.stringify(archive)})`,
  )
  // By default a child inherits the Node options of its parent. The empty list keeps those of the
  // test runner out.
  const child = fork(script, [home.own], { execArgv: [] })
  await begun.promise
  // This signal can't be caught, so the `finally` in `add` that would clear up never runs.
  child.kill("SIGKILL")
  await once(child, "exit")
  expect(home.there()).toEqual([".unfinished", "0.1.0"])
  // 0.1.0 isn't older than itself and stays, while `.unfinished` goes whatever version is given.
  await home.versions.removeOlderThan("0.1.0")
  expect(home.there()).toEqual(["0.1.0"])
  using server = await serve((response) => response.end(bytes))
  await home.versions.add("0.2.0", server.url, archive)
  expect(home.there()).toEqual(["0.1.0", "0.2.0"])
})

it("only a folder of versions is updated", () => {
  using home = installed()
  rmSync(join(home.path, "current"))
  expect(Versions.around(home.own)).toBeUndefined()
  expect(Versions.around(home.path)).toBeUndefined()
})

const keys = () => generateKeyPairSync("ed25519")
/**
 * Fits the schema, which wants 64 hexadecimal digits and a positive size. The archive itself is
 * never loaded here.
 */
const release: Release = { version: "0.2.0", archives: { "linux-x64": { url: "a", size: 1, sha256: "0".repeat(64) } } }

it("only what the owner of the key has signed counts as a release", async () => {
  const [own, other] = [keys(), keys()]
  const publicKey = own.publicKey.export({ type: "spki", format: "pem" }).toString()
  // The signature covers `content`, but the feed carries `sent`. They differ only if a third
  // argument is given, as for a release altered after signing.
  const signed = (content: object, key = own.privateKey, sent = content) =>
    JSON.stringify({
      release: JSON.stringify(sent),
      signature: sign(null, Buffer.from(JSON.stringify(content)), key).toString("base64"),
    })
  const ask = async (document: string) => {
    using server = await serve((response) => response.end(document))
    // Without `await` the server would be disposed of as soon as the promise is returned, before
    // the feed has been read.
    return await fetchRelease({ feed: server.url, publicKey })
  }
  expect(await ask(signed(release))).toEqual(release)
  await expect(ask(signed(release, other.privateKey))).rejects.toThrow("wrong signature")
  await expect(ask(signed(release, own.privateKey, { ...release, version: "9.0.0" }))).rejects.toThrow(
    "wrong signature",
  )
  // The signature is right here, so it is `isVersion` in the schema that refuses. A version
  // becomes the name of a folder, and this one would lead out of `versions`.
  await expect(ask(signed({ ...release, version: "../../x" }))).rejects.toThrow()
  // 200,000 bytes against a limit of 100,000: `receive` throws before anything is parsed.
  await expect(ask(" ".repeat(200_000))).rejects.toThrow("longer than expected")
})
