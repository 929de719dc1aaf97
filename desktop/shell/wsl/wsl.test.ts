import { createHash } from "node:crypto"
import { once } from "node:events"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { Readable } from "node:stream"
import { pathToFileURL } from "node:url"
import { describe, expect, it, vi } from "vitest"
import { processesWith } from "../../testing/processesWith.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { checkHealth } from "../sidecar/checkHealth.ts"
import { testApplication } from "../testing/testApplication.ts"
import { listInstalledWslDistros, listOnlineWslDistros } from "./distributions.ts"
import { type Installer, installWslTessaret, wslTerminalArgs } from "./installs.ts"
import { detectOutputEncoding } from "./outputDecoder.ts"
import { probeWslDistro, probeWslRuntime, readWslCommandVersion, resolveWslTessaret, tessaretCheck } from "./probes.ts"
import { runCommand, runInteractiveCommand } from "./runCommand.ts"
import { forwardLines, spawnWslSidecar } from "./spawnWslSidecar.ts"
import { standInWsl } from "./testing/standInWsl.ts"

it.each([
  [[0x41], "utf-8"],
  [[0xff, 0xfe, 0x41, 0x42], "utf-16le"],
  [[0x41, 0, 0x42, 0], "utf-16le"],
  [[0, 0, 0, 0], "utf-8"],
  [[0x41, 0x42, 0x43, 0x44], "utf-8"],
])("output that begins with %j is %s", (bytes, encoding) => {
  expect(detectOutputEncoding(Uint8Array.from(bytes))).toBe(encoding)
})

it.each([runCommand, runInteractiveCommand])(
  "a command ends at its limit, or when nobody wants it: %o",
  async (run) => {
    const late = run("sleep", ["60"], { timeoutMs: 100 })
    await expect(late).rejects.toThrow("sleep 60 did not end within 100 ms.")
    const cancelled = run("sleep", ["60"], { signal: AbortSignal.timeout(100) })
    await expect(cancelled).rejects.toMatchObject({ name: "AbortError" })
    expect(await run("sh", ["-c", "echo said; exit 3"])).toMatchObject({
      code: 3,
      stdout: expect.stringMatching(/^said/),
    })
  },
)

it("a command that never stops talking costs little, and its last words are kept", async () => {
  const { code, stdout } = await runCommand("sh", ["-c", "yes | head -c 20000000; echo last"])
  expect([code, stdout.slice(-5)]).toEqual([0, "last\n"])
  expect(stdout.length).toBeLessThan(3_000_000)
})

describe.skipIf(process.platform === "win32")("with a stand-in for wsl", () => {
  it("distributions tell what they are and what they have", async () => {
    using _wsl = standInWsl()
    expect(await probeWslRuntime()).toEqual({ available: true, version: "WSL version: 2.4.4.0", error: null })
    expect(await listInstalledWslDistros()).toEqual([
      { name: "Ubuntu", state: "Running", version: 2, isDefault: true },
      { name: "Debian", state: "Stopped", version: 2, isDefault: false },
    ])
    expect(await listOnlineWslDistros()).toEqual([{ name: "Debian", label: "Debian GNU/Linux" }])
    expect(await probeWslDistro("Debian")).toMatchObject({ canExecute: true, hasBash: true, error: null })
    const error = "Нет дистрибутива с таким именем."
    expect(await probeWslDistro("Other")).toMatchObject({ canExecute: false, error })
    expect(await resolveWslTessaret("Debian")).toBeUndefined()
    expect(await probeWslDistro("Ubuntu")).toMatchObject({ hasBash: true })
    const path = await resolveWslTessaret("Ubuntu")
    const version = path && (await readWslCommandVersion(path, "Ubuntu"))
    expect(tessaretCheck("Ubuntu", path, version, "0.1.0")).toMatchObject({ matchesDesktop: true, error: null })
  })

  it("engines start side by side in a distribution, and end when they are stopped", async () => {
    using _application = testApplication()
    using _wsl = standInWsl()
    const engines = await Promise.all([spawnWslSidecar("Ubuntu"), spawnWslSidecar("Ubuntu")])
    for (const { url, password, listener } of engines) {
      expect(await checkHealth(url, password)).toBe(true)
      const ended = new Promise((resolve) => listener.onExit(resolve))
      listener.stop()
      await ended
      expect(await checkHealth(url, password)).toBe(false)
    }
  }, 90_000)

  it("an engine that still starts ends with the application", async () => {
    using _application = testApplication()
    using _wsl = standInWsl()
    const closing = new AbortController()
    const said = Promise.withResolvers<unknown>()
    const { signal } = closing
    const start = spawnWslSidecar("Silent", { signal, onLine: ({ text }) => said.resolve(text) })
    const pid = Number(await said.promise)
    expect(process.kill(pid, 0)).toBe(true)
    closing.abort()
    await expect(start).rejects.toThrow("aborted")
    await expect.poll(() => processesWith(`Silent`).map(Number.parseFloat)).not.toContain(pid)
  })

  it("an engine that doesn't start says why", async () => {
    using _application = testApplication()
    using _wsl = standInWsl()
    await expect(spawnWslSidecar("Debian")).rejects.toThrow("Tessaret is not installed in Debian.")
    await expect(spawnWslSidecar("Other")).rejects.toThrow(/^Нет дистрибутива с таким именем\.$/)
    const kept = [10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, "last"].map((text) => `\n[stdout] ${text}`).join("")
    await expect(spawnWslSidecar("Broken")).rejects.toThrow(kept)
    await expect(spawnWslSidecar("Ubuntu", { healthTimeoutMs: 1 })).rejects.toThrow("did not answer within 1 ms")
  })

  it("an installer runs only if it is what was published", async () => {
    using _wsl = standInWsl()
    using folder = temporaryFolder({ "install.sh": `echo "installs $2 in $HOME"` })
    const file = join(folder.path, "install.sh")
    const url = pathToFileURL(file).href
    const digest = createHash("sha256").update(readFileSync(file)).digest("hex")
    const install = (installer?: Installer) => installWslTessaret("1.0 'beta'", "Debian", {}, installer)
    const installed = expect.stringMatching(/^installs 1\.0 'beta' in .*Debian\s*$/)
    expect(await install({ url, digest })).toMatchObject({ code: 0, stdout: installed })
    const refused = await install({ url, digest: digest.replace(/^./, "x") })
    expect(refused).toMatchObject({ code: 1, stdout: expect.not.stringContaining("installs") })
    expect((await install({ url: `${url}.missing`, digest })).code).not.toBe(0)
    expect(await install()).toMatchObject({ code: 1, stderr: expect.stringMatching(/installer/) })
  })
})

it.each(["utf-16le", "utf-8"] as const)("lines in %s arrive whole, however the output is cut", async (encoding) => {
  const bytes = Buffer.from("Zugriff verweigert: Ü\r\n\nlast", encoding)
  const lines: string[] = []
  const stream = Readable.from([bytes.subarray(0, 9), bytes.subarray(9, 21), bytes.subarray(21)])
  forwardLines(stream, "stderr", ({ text }) => lines.push(text))
  await once(stream, "close")
  expect(lines).toEqual(["Zugriff verweigert: Ü", "", "last"])
})

it("a probe tells of whatever keeps it from running", async () => {
  const signal = AbortSignal.abort()
  expect(await probeWslRuntime({ signal })).toMatchObject({ available: false, error: expect.stringContaining("abort") })
  expect(await probeWslDistro("a\0b")).toMatchObject({
    canExecute: false,
    error: expect.stringContaining("null bytes"),
  })
  vi.stubEnv("PATH", "/nowhere")
  expect(await probeWslRuntime()).toMatchObject({ available: false, error: expect.stringContaining("ENOENT") })
  vi.unstubAllEnvs()
})

it("a terminal opens in a distribution, whose name is no command", () => {
  expect(wslTerminalArgs()).toEqual(["/c", "start", "", "wsl"])
  expect(wslTerminalArgs("Ubuntu-24.04")).toEqual(["/c", "start", "", "wsl", "-d", "Ubuntu-24.04"])
  for (const name of ["a&calc", 'a" & calc "', "%PATH%", "a|b", "a^b", "a\ncalc"]) {
    expect(() => wslTerminalArgs(name)).toThrow("Invalid distro")
  }
})
