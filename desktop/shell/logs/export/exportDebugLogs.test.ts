import { execFileSync } from "node:child_process"
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { afterEach, expect, it, vi } from "vitest"
import { pythonExecutable } from "../../../runtime/testing/pythonExecutable.ts"
import { getStore } from "../../settings/getStore.ts"
import { testApplication } from "../../testing/testApplication.ts"
import { initLogging } from "../initLogging.ts"
import { startNetLog } from "../networkLog.ts"
import { currentLogRunDirectory, write } from "../runLog.ts"
import { exportDebugLogs } from "./exportDebugLogs.ts"

afterEach(() => void vi.unstubAllEnvs())

/** The application with Downloads and the engine's data in its own folder. */
const applicationWithDownloads = () => {
  const application = testApplication()
  const { userData } = application
  vi.stubEnv("XDG_CONFIG_HOME", join(userData, "config"))
  vi.stubEnv("XDG_DATA_HOME", join(userData, "data"))
  addFile(join(userData, "config/user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${join(userData, "Downloads")}"`)
  return application
}

const addFile = (path: string, content: string | Uint8Array) => {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}

/** Every file of an archive by its name, unpacked by another program than packed it. */
const unpack = (archive: string): Map<string, Buffer> => {
  const folder = `${archive}.content`
  execFileSync(pythonExecutable, ["-m", "zipfile", "-e", archive, folder])
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return new Map(
    files.map(({ parentPath, name }) => {
      const path = join(parentPath, name)
      return [path.slice(folder.length + 1).replaceAll("\\", "/"), readFileSync(path)]
    }),
  )
}

it("no known secret is in the archive, however a file spells it", async () => {
  using application = applicationWithDownloads()
  const { userData } = application
  const model = 'sk-model"\\key/9f3a'
  const environment = {
    PAYMENT_API_KEY: "pk_live_51Hc",
    PAYMENT_API_KEY_OLD_TOKEN: "pk_live_51Hc-and-more",
    TESSARET_AUTH_CONTENT: JSON.stringify({ acme: { type: "oauth", access: "acme-7d1e55", expires: 0 } }),
    TESSARET_CONFIG_CONTENT: JSON.stringify({ headers: { Authorization: "Bearer acme-60b2f4" } }),
    FEED: "https://feed-a81c77@example.com/decks?access_token=feed-3e90d2",
    HTTPS_PROXY: "http://ada:pa%24s@proxy.example.com:8080",
    OPENAI_KEY_1: "sk-3fd2c98a",
    SSHPASS: "swordfish-12",
    npm_config__auth: "YWRhOnNlY3JldA",
    SIGNING_PRIVATE_KEY: "-----BEGIN KEY-----\nMIIEvQIBADANBg\nkqhkiG9w0BAQEF\n-----END KEY-----",
  }
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  initLogging()
  getStore().set("defaultServerUrl", "https://ada:correct-horse@example.com")

  const all = [model, "correct-horse", "acme-60b2f4", ...Object.values(environment)]
  for (const secret of all) write("main", `sent ${secret}`, { secret, request: { secret }, error: new Error(secret) })
  const request = { url: `https://example.com/?key=${encodeURIComponent(model)}`, authorization: btoa(`ada:${model}`) }
  const text = JSON.stringify({ all })
  addFile(join(userData, "data/tessaret/log/engine.log"), JSON.stringify({ all, request, text }))
  addFile(join(userData, "Crashpad/reports/a.dmp"), Buffer.from(all.join("\0"), "utf16le"))

  const files = unpack(await exportDebugLogs([model]))
  expect([...files.keys()].toSorted()).toEqual([
    "crashpad/reports/a.dmp",
    expect.stringMatching(/^desktop\/\d{8}T\d{6}\/main\.log$/),
    "manifest.json",
    "server-1/engine.log",
  ])
  // What is left of each secret once its special characters are gone.
  const marks = [
    ...["9f3a", "pk_live", "and-more", "acme-7d1e55", "acme-60b2f4", "feed-a81c77", "feed-3e90d2"],
    ...["pa%24s", "pa$s", "correct-horse", "MIIEvQ", "kqhkiG9", request.authorization.slice(8, 20)],
  ]
  const found = [...files].flatMap(([name, bytes]) =>
    marks
      .filter((mark) => bytes.includes(mark) || bytes.includes(Buffer.from(mark, "utf16le")))
      .map((mark) => [name, mark]),
  )
  expect(found).toEqual([])
  expect(String(files.get("server-1/engine.log"))).toContain("[REDACTED]")
})

it("the archive tells what runs here, and is shown to the user", async () => {
  using application = applicationWithDownloads()
  const { userData } = application
  const path = await exportDebugLogs()
  const files = unpack(path)
  expect([...files.keys()]).toEqual(["manifest.json"])
  const manifest = JSON.parse(String(files.get("manifest.json"))) as object
  expect(manifest).toMatchObject({ name: "Vantelo", version: "0.1.0", packaged: false, userData })
  expect(manifest).not.toHaveProperty("netLog")
  expect(application.notes).toEqual([`reveal ${path}`])
})

it("the network log is complete in the archive and goes on afterwards, also when the export fails", async () => {
  using application = applicationWithDownloads()
  initLogging()
  await startNetLog()
  const netLog = join(currentLogRunDirectory() ?? "", "network.netlog")
  addFile(netLog, "events")
  const files = unpack(await exportDebugLogs())
  expect([...files.values()].map(String)).toContain("events")
  expect(JSON.parse(String(files.get("manifest.json")))).toMatchObject({ netLog })
  expect(application.notes).toEqual([
    `record ${netLog}`,
    "stop recording",
    expect.stringMatching(/^reveal /),
    `record ${netLog}`,
  ])

  const downloads = join(application.userData, "Downloads")
  const before = readdirSync(downloads)
  mkdirSync(join(application.userData, "logs/damaged"))
  symlinkSync("link", join(application.userData, "logs/damaged/link"))
  await expect(exportDebugLogs()).rejects.toThrow("ELOOP")
  expect(readdirSync(downloads)).toEqual(before)
  expect(application.notes.slice(-2)).toEqual(["stop recording", `record ${netLog}`])
})
