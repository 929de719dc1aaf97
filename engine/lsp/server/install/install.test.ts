/*
 * Runs the installers against a publisher on this machine, with real archives, and looks at what
 * then lies in the folder. `offer` packs an archive and puts it into `served` along with the
 * release that announces it, and the HTTP server answers from that map. The publishers' addresses
 * are replaced through the environment, which `publisherUrl` reads at each call. Each test starts
 * with an empty map and a new `bin`, so nothing is left over from another. The installers are told
 * that the machine is `linux`, whatever the tests run on.
 */
import { execFileSync } from "node:child_process"
import { createHash } from "node:crypto"
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterAll, beforeAll, beforeEach, expect, it, vi } from "vitest"
import { expandCommand } from "./Archive.ts"
import * as Released from "./releasedServers.ts"

const linux = { platform: "linux", arch: "x64" } as const

const root = mkdtempSync(join(tmpdir(), "install-"))
let bin = ""
let base = ""
/**
 * Answers by the path of the request. A path that isn't in here gets a 404, which the installers
 * take for a refusal.
 */
const served = new Map<string, string | Buffer>()

const publisher = createServer((request, response) => {
  const found = served.get(request.url ?? "")
  response.writeHead(found === undefined ? 404 : 200).end(found)
})

beforeAll(async () => {
  // With port 0 the system picks a free one, so the address can be put together only once the
  // server listens.
  await new Promise<void>((resolve) => publisher.listen(0, "127.0.0.1", resolve))
  base = `http://127.0.0.1:${(publisher.address() as AddressInfo).port}`
  for (const name of ["GITHUB_API", "HASHICORP_API", "JETBRAINS", "ECLIPSE"]) vi.stubEnv(`TESSARET_${name}_URL`, base)
})

beforeEach(() => {
  served.clear()
  bin = mkdtempSync(join(root, "bin-"))
})

afterAll(() => {
  vi.unstubAllEnvs()
  publisher.close()
  rmSync(root, { recursive: true, force: true })
})

const sha256 = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex")

/** An archive of programs, each of which holds its own path. */
const archiveOf = (name: string, paths: ReadonlyArray<string>) => {
  const folder = mkdtempSync(join(root, "archive-"))
  for (const path of paths) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), path)
  }
  // The archive is made outside `folder`, which holds nothing but what is to be packed.
  const file = join(mkdtempSync(join(root, "made-")), name)
  const [program, ...flags] = name.endsWith(".zip") ? ["zip", "-qr"] : ["tar", name.endsWith(".xz") ? "-cJf" : "-czf"]
  // Names relative to `folder` are handed over, so that entries begin with "bin" or "clangd_v1.2"
  // and not with the temporary folder.
  execFileSync(program!, [...flags, file, ...readdirSync(folder)], { cwd: folder })
  return readFileSync(file)
}

/**
 * Without `digest` the archive's true checksum is announced, null announces none, and a text is
 * announced as it stands.
 */
interface Offer {
  readonly repository: string
  readonly asset: string
  readonly paths: ReadonlyArray<string>
  readonly tag?: string
  readonly digest?: string | null
}

/**
 * Each offer is served at the same "/archive", so a second one in a test replaces the first one's
 * bytes.
 */
const offer = ({ repository, asset, paths, tag = "v1.2", digest }: Offer) => {
  // Only the last part of the name is used here: "../clangd-linux-v1.2.zip" has to lead elsewhere
  // in the release, not while the archive is being made.
  const archive = archiveOf(asset.replace(/.*\//, ""), paths)
  served.set("/archive", archive)
  const assets = [
    { name: asset, browser_download_url: `${base}/archive`, digest: digest ?? `sha256:${sha256(archive)}` },
  ]
  // The `??` above takes null for a missing digest and fills in the true one, so null has to be
  // put back here.
  const release = { tag_name: tag, name: tag, assets: digest === null ? [{ ...assets[0], digest }] : assets }
  served.set(`/repos/${repository}/releases/latest`, JSON.stringify(release))
}

const zls = { repository: "zigtools/zls", asset: "zls-x86_64-linux.tar.xz", paths: ["zls"] }

it.each<[string, Released.Install, Offer, string]>([
  ["zls", Released.installZls, zls, "zls"],
  [
    "clangd",
    Released.installClangd,
    { repository: "clangd/clangd", asset: "clangd-linux-v1.2.zip", paths: ["clangd_v1.2/bin/clangd"] },
    "clangd_v1.2/bin/clangd",
  ],
  [
    "lua",
    Released.installLua,
    {
      repository: "LuaLS/lua-language-server",
      asset: "lua-language-server-v1.2-linux-x64.tar.gz",
      paths: ["bin/lua-language-server", "main.lua"],
    },
    "lua-language-server-x64-linux/bin/lua-language-server",
  ],
  [
    "tinymist",
    Released.installTinymist,
    {
      repository: "Myriad-Dreamin/tinymist",
      asset: "tinymist-x86_64-unknown-linux-gnu.tar.gz",
      paths: ["tinymist-x86_64-unknown-linux-gnu/tinymist"],
    },
    "tinymist",
  ],
  [
    "elixir",
    Released.installElixir,
    { repository: "elixir-lsp/elixir-ls", asset: "elixir-ls-v1.2.zip", paths: ["language_server.sh", "launch.sh"] },
    "elixir-ls-master/release/language_server.sh",
  ],
])("%s is there once its archive is what the publisher says", async (_, install, offered, program) => {
  offer(offered)
  expect(await install(bin, linux)).toBe(join(bin, program))
  // Each program holds its path within the archive, and the first path is the program's. For
  // tinymist the text still names the outer folder although the file lies directly in `bin`, which
  // shows that the folder was stripped.
  expect(readFileSync(join(bin, program), "utf8")).toBe(offered.paths[0])
  expect(readdirSync(bin).filter((name) => name.includes(".zip") || name.includes(".tar"))).toEqual([])
})

// The first two fail with an error, while the third is unpacked as usual and gives nothing because
// no "zls" is in it.
it.each<[string, Partial<Offer>, string | undefined]>([
  ["has another checksum", { digest: `sha256:${"0".repeat(64)}` }, "isn't what its checksum says"],
  ["has none", { digest: null }, "without a checksum"],
  ["holds something else", { paths: ["readme"] }, undefined],
])("an archive that %s gives no server", async (_, changes, reason) => {
  offer({ ...zls, ...changes })
  const installed = Released.installZls(bin, linux)
  if (reason) await expect(installed).rejects.toThrow(reason)
  else expect(await installed).toBeUndefined()
  expect(existsSync(join(bin, "zls"))).toBe(false)
})

it("a name that leads elsewhere writes nothing", async () => {
  // The name contains "linux" and "v1.2" and ends in ".zip", so `clangdAsset` picks it, and it is
  // `installAsset` that turns it down.
  offer({ repository: "clangd/clangd", asset: "../clangd-linux-v1.2.zip", paths: ["clangd"] })
  expect(await Released.installClangd(bin, linux)).toBeUndefined()
  // This time the tag is at fault, which would become part of the program's path. It is refused
  // before an asset is chosen.
  offer({ repository: "clangd/clangd", asset: "clangd-linux-x.zip", tag: "../x", paths: ["clangd"] })
  expect(await Released.installClangd(bin, linux)).toBeUndefined()
  expect(readdirSync(bin)).toEqual([])
})

it("checksums that lie beside an archive count too", async () => {
  const archive = archiveOf("kotlin.zip", ["kotlin-lsp.sh"])
  const name = "kotlin-lsp-1.2-linux-x64.zip"
  // No assets are needed: the installer takes only the version from the release, "v1.2" becoming
  // "1.2", and makes up the address itself.
  served.set("/repos/Kotlin/kotlin-lsp/releases/latest", JSON.stringify({ name: "v1.2" }))
  served.set(`/kotlin-lsp/1.2/${name}`, archive)
  await expect(Released.installKotlin(bin, linux)).rejects.toThrow("without a checksum")
  // The asterisk is how checksum tools mark a file read as binary. It isn't part of the name.
  served.set(`/kotlin-lsp/1.2/${name}.sha256`, `${sha256(archive)} *${name}\n`)
  expect(await Released.installKotlin(bin, linux)).toBe(join(bin, "kotlin-ls", "kotlin-lsp.sh"))

  const terraform = archiveOf("terraform.zip", ["terraform-ls"])
  served.set("/files/terraform-ls_1.zip", terraform)
  // With two sums in the file, the right one can be found only by its name, and the wrong one
  // comes first.
  served.set("/sums", `${"0".repeat(64)}  other.zip\n${sha256(terraform)}  terraform-ls_1.zip\n`)
  const builds = [{ os: "linux", arch: "amd64", url: `${base}/files/terraform-ls_1.zip` }]
  served.set("/v1/releases/terraform-ls/latest", JSON.stringify({ builds, url_shasums: `${base}/sums` }))
  expect(await Released.installTerraform(bin, linux)).toBe(join(bin, "terraform-ls"))
})

// The columns are zls, Lua, Kotlin and texlab. On "ia32" zls has a build of its own, Lua and
// Kotlin have none, and texlab falls back to the one for x86_64.
it.each([
  ["win32", "arm64", "zls-aarch64-windows.zip", undefined, undefined, "texlab-aarch64-windows.zip"],
  ["linux", "ia32", "zls-x86-linux.tar.xz", undefined, undefined, "texlab-x86_64-linux.tar.gz"],
  [
    "darwin",
    "arm64",
    "zls-aarch64-macos.tar.xz",
    "darwin-arm64.tar.gz",
    "mac-aarch64.zip",
    "texlab-aarch64-macos.tar.gz",
  ],
] as const)("%s on %s has archives of its own", (platform, arch, zig, lua, kotlin, texlab) => {
  const machine = { platform, arch }
  expect(Released.zlsAsset(machine)).toBe(zig)
  expect(Released.luaAsset("1", machine)).toBe(lua && `lua-language-server-1-${lua}`)
  if (platform !== "win32") expect(Released.kotlinAsset("1", machine)).toBe(kotlin && `kotlin-lsp-1-${kotlin}`)
  expect(Released.texlabAsset(machine)).toBe(texlab)
})

// PowerShell reads a doubled quotation mark within quotes as a single one, so both the plain and
// the curved mark must come out twice.
it("no path ends the text that names it for PowerShell", () => {
  expect(expandCommand("/it's/a\u2019b.zip", "/x")).toContain("-LiteralPath '/it''s/a\u2019\u2019b.zip'")
})
