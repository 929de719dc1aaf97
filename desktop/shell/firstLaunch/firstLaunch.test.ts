import { existsSync, mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { afterEach, expect, it, vi } from "vitest"
import { getStore } from "../settings/getStore.ts"
import { testApplication } from "../testing/testApplication.ts"
import { initializeOldLayoutEligibility, isOldLayoutEligible } from "./oldLayout.ts"
import { finishFirstLaunchOnboarding, isFirstLaunchOnboardingPending } from "./onboarding.ts"

afterEach(() => void vi.unstubAllEnvs())

it.each([
  ["nothing", [], false],
  ["a store", ["notes.dat"], true],
  ["a window", ["window-state-a.json"], true],
  ["a window without a name", ["window-state-.json"], false],
  ["the engine's folder", ["tessaret/"], true],
  ["a file named like that", ["tessaret"], false],
])("the first start decides about the old layout for good: %s", (_what, entries, isEligible) => {
  using application = testApplication()
  for (const entry of entries) {
    if (entry.endsWith("/")) mkdirSync(join(application.userData, entry))
    else writeFileSync(join(application.userData, entry), "")
  }
  expect(initializeOldLayoutEligibility(application.userData)).toBe(isEligible)
  writeFileSync(join(application.userData, "later.dat"), "")
  expect(initializeOldLayoutEligibility(application.userData)).toBe(isEligible)
  expect(isOldLayoutEligible()).toBe(isEligible)
})

it("the onboarding ends once, with a folder for a first project if one is wanted", async () => {
  using application = testApplication()
  const documents = join(application.userData, "My documents")
  vi.stubEnv("XDG_CONFIG_HOME", application.userData)
  writeFileSync(join(application.userData, "user-dirs.dirs"), `XDG_DOCUMENTS_DIR="${documents}"\n`)

  writeFileSync(documents, "in the way")
  await expect(finishFirstLaunchOnboarding(true)).rejects.toThrow()
  expect(isFirstLaunchOnboardingPending()).toBe(true)

  writeFileSync(join(application.userData, "user-dirs.dirs"), `XDG_DOCUMENTS_DIR="${documents}, new"\n`)
  const project = join(`${documents}, new`, "Default Project")
  expect(await finishFirstLaunchOnboarding(true)).toBe(project)
  expect(existsSync(project)).toBe(true)
  expect(await finishFirstLaunchOnboarding(true)).toBeNull()
  expect(getStore().get("firstLaunchOnboardingComplete")).toBe(true)
})
