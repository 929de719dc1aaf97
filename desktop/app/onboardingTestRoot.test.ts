import { existsSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, it } from "vitest"
import { nameTestFolders, openOnboardingTestRoot } from "./onboardingTestRoot.ts"

it("a trial of the first launch keeps everything in a folder of its own, which a second one can go on with", () => {
  const env: NodeJS.ProcessEnv = { TESSARET_TEST_ONBOARDING: "1", XDG_CONFIG_HOME: "/home/ada/.config" }
  const root = openOnboardingTestRoot(env)!
  try {
    const folders = {
      XDG_CONFIG_HOME: join(root, "config"),
      XDG_STATE_HOME: join(root, "state"),
      TESSARET_DB: join(root, "data", "tessaret.db"),
    }
    expect(env).toMatchObject(folders)
    env["XDG_CONFIG_HOME"] = "/what/the/shell/says"
    nameTestFolders(root, env)
    expect(env).toMatchObject(folders)
    writeFileSync(join(root, "desktop", "settings"), "")
    expect(openOnboardingTestRoot({ ...env, VANTELO_TEST_ROOT: root })).toBe(root)
    expect(existsSync(join(root, "desktop", "settings"))).toBe(true)
  } finally {
    rmSync(root, { recursive: true })
  }
})

it.each([
  "vantelo-onboarding-a",
  "/home/ada/vantelo-onboarding-a",
  tmpdir(),
  join(tmpdir(), "other"),
  `${tmpdir()}/vantelo-onboarding-a/../../home`,
])("%s is no place for a trial", (configured) => {
  const env = { TESSARET_TEST_ONBOARDING: "1", VANTELO_TEST_ROOT: configured }
  expect(() => openOnboardingTestRoot(env)).toThrow("must be an vantelo-onboarding-* directory")
  expect(openOnboardingTestRoot({ ...env, TESSARET_TEST_ONBOARDING: "0" })).toBeUndefined()
})
