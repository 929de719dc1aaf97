/** Servers that their makers offer ready to run. Each gives the path of its program in `bin`, or nothing. */
import { rm, symlink } from "node:fs/promises"
import { basename, join } from "node:path"
import { Schema } from "effect"
import { checksumIn, getJson, getText } from "./download.ts"
import { publisherUrl } from "./publishers.ts"
import { type Asset, executableAt, installAsset, isPlainName, latestRelease, type Machine } from "./release.ts"

/**
 * The running process has both fields of a `Machine` and so serves as the default. Nothing is
 * given when there is no fitting archive or the publisher refuses, but an archive without a
 * checksum, or with a wrong one, is an error.
 */
export type Install = (bin: string, machine?: Machine) => Promise<string | undefined>

/**
 * The `undefined` makes every lookup allow for a platform or processor that has no word here.
 */
type Words = Readonly<Record<string, string | undefined>>

const exe = ({ platform }: Machine) => (platform === "win32" ? ".exe" : "")

const named = (assets: ReadonlyArray<Asset> | undefined, name: string) => assets?.find((asset) => asset.name === name)

/** On every other processor than these two, the program for 64-bit x86 is the one to try. */
const x86OrArm = ({ arch }: Machine) => (arch === "arm64" ? "aarch64" : "x86_64")

// prettier-ignore
const zlsAssets = new Set([
  "zls-x86_64-linux.tar.xz", "zls-x86_64-macos.tar.xz", "zls-x86_64-windows.zip",
  "zls-aarch64-linux.tar.xz", "zls-aarch64-macos.tar.xz", "zls-aarch64-windows.zip",
  "zls-x86-linux.tar.xz", "zls-x86-windows.zip",
])

export const zlsAsset = ({ platform, arch }: Machine): string | undefined => {
  const processors: Words = { arm64: "aarch64", x64: "x86_64", ia32: "x86" }
  const systems: Words = { darwin: "macos", win32: "windows", linux: "linux" }
  // An unknown processor or system puts the word "undefined" into the name, which the set doesn't
  // contain. Nor does it contain "zls-x86-macos.tar.xz", though both of its words are known.
  const name = `zls-${processors[arch]}-${systems[platform]}.${platform === "win32" ? "zip" : "tar.xz"}`
  return zlsAssets.has(name) ? name : undefined
}

export const installZls: Install = async (bin, machine = process) => {
  const name = zlsAsset(machine)
  if (name === undefined) return undefined
  const release = await latestRelease("zigtools/zls")
  if (!(await installAsset(named(release?.assets, name), bin))) return undefined
  return executableAt(join(bin, `zls${exe(machine)}`), machine)
}

const clangdSystems: Words = { darwin: "mac", linux: "linux", win32: "windows" }

/** A zip archive if there is one. */
export const clangdAsset = (assets: ReadonlyArray<Asset>, tag: string, { platform }: Machine): Asset | undefined => {
  const system = clangdSystems[platform]
  // Without a word for the platform nothing fits. On Linux with the tag "v1.2",
  // "clangd-linux-v1.2.zip" does.
  const fitting = assets.filter(({ name }) => system !== undefined && name.includes(system) && name.includes(tag))
  return fitting.find(({ name }) => name.endsWith(".zip")) ?? fitting.find(({ name }) => name.endsWith(".tar.xz"))
}

export const installClangd: Install = async (bin, machine = process) => {
  const release = await latestRelease("clangd/clangd")
  // The tag becomes part of a path below, so it must not lead out of `bin`. An empty one is
  // refused too, as it would be found in every asset's name.
  if (!release || !isPlainName(release.tag)) return undefined
  if (!(await installAsset(clangdAsset(release.assets, release.tag, machine), bin))) return undefined
  // The archive brings its own folder, "clangd_v1.2" for the tag "v1.2", and it is unpacked with
  // that folder left in place.
  const program = await executableAt(join(bin, `clangd_${release.tag}`, "bin", `clangd${exe(machine)}`), machine)
  if (program === undefined) return undefined
  const link = join(bin, "clangd")
  // The link is a convenience whose failure doesn't matter, for instance where links may not be
  // made: the real path is returned, and `findClangd` also looks through the "clangd_" folders. An
  // old link has to go before a new one can take its name.
  await rm(link, { force: true }).catch(() => {})
  await symlink(program, link).catch(() => {})
  return program
}

export const kotlinAsset = (version: string, { platform, arch }: Machine): string | undefined => {
  const systems: Words = { darwin: "mac", linux: "linux", win32: "win" }
  const processors: Words = { arm64: "aarch64", x64: "x64" }
  const [system, processor] = [systems[platform], processors[arch]]
  // Undefined as soon as one of the words is missing, as for "ia32". Version "1.2" on Linux with
  // x64 gives "kotlin-lsp-1.2-linux-x64.zip".
  return system && processor && `kotlin-lsp-${version}-${system}-${processor}.zip`
}

/** The launch script, which is there once the server is installed. */
export const kotlinScript = (bin: string, { platform }: Machine = process): string =>
  join(bin, "kotlin-ls", platform === "win32" ? "kotlin-lsp.cmd" : "kotlin-lsp.sh")

export const installKotlin: Install = async (bin, machine = process) => {
  // The version comes from the release's name, not from its tag. Without a release it is empty,
  // which `isPlainName` refuses below.
  const version = (await latestRelease("Kotlin/kotlin-lsp"))?.name.replace(/^v/, "") ?? ""
  const name = kotlinAsset(version, machine)
  if (!isPlainName(version) || name === undefined) return undefined
  const url = publisherUrl("TESSARET_JETBRAINS_URL", `kotlin-lsp/${encodeURIComponent(version)}/${name}`)
  // If the publisher has no such file, the sum is undefined and `installAsset` throws instead of
  // downloading.
  const sha256 = checksumIn(await getText(`${url}.sha256`), name)
  const folder = join(bin, "kotlin-ls")
  // The archive is stored under a name of our own, while its checksum was looked up under the
  // publisher's.
  if (!(await installAsset({ name: "kotlin-ls.zip", url, sha256 }, bin, { folder }))) return undefined
  return executableAt(kotlinScript(bin, machine), machine)
}

const luaBuilds = new Set(["darwin-arm64", "darwin-x64", "linux-x64", "linux-arm64", "win32-x64", "win32-ia32"])

export const luaAsset = (tag: string, { platform, arch }: Machine): string | undefined =>
  luaBuilds.has(`${platform}-${arch}`)
    ? `lua-language-server-${tag}-${platform}-${arch}.${platform === "win32" ? "zip" : "tar.gz"}`
    : undefined

export const installLua: Install = async (bin, machine = process) => {
  const release = await latestRelease("LuaLS/lua-language-server")
  const name = release && luaAsset(release.tag, machine)
  if (name === undefined) return undefined
  // Processor and system are part of the folder's name, such as "lua-language-server-x64-linux".
  const folder = join(bin, `lua-language-server-${machine.arch}-${machine.platform}`)
  // Unpacking replaces only what the new archive contains too, so files that a newer release has
  // dropped would otherwise stay.
  await rm(folder, { recursive: true, force: true })
  if (!(await installAsset(named(release?.assets, name), bin, { folder }))) return undefined
  return executableAt(join(folder, "bin", `lua-language-server${exe(machine)}`), machine)
}

/**
 * Both addresses may be absent without the decoding failing. The installer then gives nothing.
 */
const Builds = Schema.Struct({
  url_shasums: Schema.optional(Schema.String),
  builds: Schema.Array(Schema.Struct({ os: Schema.String, arch: Schema.String, url: Schema.optional(Schema.String) })),
})

export const installTerraform: Install = async (bin, machine = process) => {
  const answer = await getJson(publisherUrl("TESSARET_HASHICORP_API_URL", "v1/releases/terraform-ls/latest"))
  if (answer === undefined) return undefined
  const { builds, url_shasums: sums } = Schema.decodeUnknownSync(Builds)(answer)
  // Node's "x64" is "amd64" here, and so is every other processor except arm64. Of the systems
  // only Windows needs another word than Node's.
  const processor = machine.arch === "arm64" ? "arm64" : "amd64"
  const system = machine.platform === "win32" ? "windows" : machine.platform
  const url = builds.find(({ os, arch }) => os === system && arch === processor)?.url
  if (!url || !sums) return undefined
  // One file lists the sums of several archives, so the line is found by the last part of the
  // address: ".../files/terraform-ls_1.zip" looks for "terraform-ls_1.zip".
  const sha256 = checksumIn(await getText(sums), basename(new URL(url).pathname))
  if (!(await installAsset({ name: "terraform-ls.zip", url, sha256 }, bin))) return undefined
  return executableAt(join(bin, `terraform-ls${exe(machine)}`), machine)
}

/**
 * Always gives a name: a system without a word of its own is treated as Linux. Whether there is
 * such an archive shows only when the release's assets are searched.
 */
export const texlabAsset = (machine: Machine): string => {
  const systems: Words = { darwin: "macos", win32: "windows" }
  const ending = machine.platform === "win32" ? "zip" : "tar.gz"
  return `texlab-${x86OrArm(machine)}-${systems[machine.platform] ?? "linux"}.${ending}`
}

export const installTexlab: Install = async (bin, machine = process) => {
  const release = await latestRelease("latex-lsp/texlab")
  // Ends here without a release, and also when its tag is empty or nothing but "v".
  if (!release?.tag.replace("v", "")) return undefined
  if (!(await installAsset(named(release.assets, texlabAsset(machine)), bin))) return undefined
  return executableAt(join(bin, `texlab${exe(machine)}`), machine)
}

export const tinymistAsset = (machine: Machine): string => {
  // The ending is part of the word, as it depends on the system just as the middle does.
  const systems: Words = { darwin: "apple-darwin.tar.gz", win32: "pc-windows-msvc.zip" }
  return `tinymist-${x86OrArm(machine)}-${systems[machine.platform] ?? "unknown-linux-gnu.tar.gz"}`
}

export const installTinymist: Install = async (bin, machine = process) => {
  const name = tinymistAsset(machine)
  const release = await latestRelease("Myriad-Dreamin/tinymist")
  // The program must end up directly in `bin`, so a tar archive loses its outermost folder.
  // Unpacking a zip takes no notice of `strip`, so there the program has to lie at the top
  // already.
  const strip = !name.endsWith(".zip")
  if (!(await installAsset(named(release?.assets, name), bin, { strip }))) return undefined
  return executableAt(join(bin, `tinymist${exe(machine)}`), machine)
}

/**
 * A build from source leaves its release in this same folder, so the launch script has one path
 * whichever way the server came.
 */
const elixirFolder = (bin: string) => join(bin, "elixir-ls-master", "release")

/** The launch script, which is there once the server is installed. */
export const elixirScript = (bin: string, { platform }: Machine = process): string =>
  join(elixirFolder(bin), platform === "win32" ? "language_server.bat" : "language_server.sh")

export const installElixir: Install = async (bin, machine = process) => {
  const release = await latestRelease("elixir-lsp/elixir-ls")
  // The tag is used whole, with its "v": "v1.2" looks for "elixir-ls-v1.2.zip".
  const archive = release && named(release.assets, `elixir-ls-${release.tag}.zip`)
  if (!(await installAsset(archive, bin, { folder: elixirFolder(bin) }))) return undefined
  return executableAt(elixirScript(bin, machine), machine)
}

/** Gives the folder of the Java server. */
export const installJdtls: Install = async (bin) => {
  // The file is named in the query, so the checksum's ending is added to `name` before the address
  // is made.
  const address = (name: string) =>
    publisherUrl("TESSARET_ECLIPSE_URL", `downloads/download.php?file=/jdtls/snapshots/${name}`)
  const name = "jdt-language-server-latest.tar.gz"
  const sha256 = checksumIn(await getText(address(`${name}.sha256`)), name)
  const folder = join(bin, "jdtls")
  const isInstalled = await installAsset({ name: "jdtls.tar.gz", url: address(name), sha256 }, bin, { folder })
  // The folder is given without a look at what is in it.
  return isInstalled ? folder : undefined
}
