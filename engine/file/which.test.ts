import { afterEach, assert, it, vi } from "vitest"
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, join } from "node:path"
import { Path } from "../foundation/environment/Global.ts"
import { which } from "./which.ts"

const folder = mkdtempSync(join(tmpdir(), "which-"))
const command = `command-of-a-test-${process.pid}`

const program = (place: string, mode = 0o755) => {
  mkdirSync(place, { recursive: true })
  const file = join(place, command)
  writeFileSync(file, "")
  chmodSync(file, mode)
  return file
}

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
  rmSync(join(Path.bin, command), { force: true })
})

it("finds the first executable on the user's path, then what the engine has downloaded", () => {
  const own = program(Path.bin)
  program(join(folder, "plain"), 0o644)
  mkdirSync(join(folder, "directory", command), { recursive: true })
  const users = program(join(folder, "users"))
  program(join(folder, "later"))
  const places = ["none", "plain", "directory", "users", "later"].map((name) => join(folder, name))
  vi.stubEnv("PATH", places.join(delimiter))
  assert.strictEqual(which(command), users)
  vi.stubEnv("PATH", "")
  assert.strictEqual(which(command), own)
  assert.isUndefined(which("command-that-nobody-has"))
})

it("reads the path under its other name too", () => {
  const file = program(folder)
  vi.stubEnv("PATH", undefined)
  vi.stubEnv("Path", folder)
  assert.strictEqual(which(command), file)
})

it("takes a command with folders as it stands", () => {
  const file = program(folder)
  assert.strictEqual(which(file), file)
  assert.isUndefined(which(join(folder, "none")))
})
