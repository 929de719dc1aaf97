import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, expect, test, vi } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { registerScheme } from "./registerScheme.ts"

afterEach(() => vi.unstubAllEnvs())

const register = (folder: string) => {
  vi.stubEnv("HOME", folder)
  vi.stubEnv("XDG_CONFIG_HOME", folder)
  vi.stubEnv("XDG_DATA_HOME", folder)
  vi.stubEnv("XDG_DATA_DIRS", join(folder, "system"))
  return registerScheme({ scheme: "acme", id: "com.acme.desktop", name: "Acme" })
}

const entry = (program: string) =>
  `[Desktop Entry]\nType=Application\nName=Acme\nExec=${program} %u\nMimeType=x-scheme-handler/acme;\n`

test("the system opens the addresses with the application, also after that has moved", async () => {
  using home = temporaryFolder({})
  const file = join(home.path, "applications/com.acme.desktop.desktop")
  expect(await register(home.path)).toBe(true)
  writeFileSync(file, entry("/where/it/was"))
  expect(await register(home.path)).toBe(true)
  expect(readFileSync(file, "utf8")).toContain(process.execPath)
  expect(readFileSync(join(home.path, "mimeapps.list"), "utf8")).toContain("com.acme.desktop.desktop")
})

test("an installed package that opens the addresses leaves nothing in its user's home", async () => {
  using home = temporaryFolder({ "system/applications/acme.desktop": entry("acme") })
  expect(await register(home.path)).toBe(true)
  expect(existsSync(join(home.path, "applications"))).toBe(false)
  expect(existsSync(join(home.path, "mimeapps.list"))).toBe(false)
})
