import { chmodSync, rmSync } from "node:fs"
import { join } from "node:path"
import { vanteloRuntimeStatusSchema } from "@vantelo/contracts/runtimeStatus"
import { describe, expect, it } from "vitest"
import type { BootstrapOptions } from "../installation/bootstrapVanteloPresentationRuntime.ts"
import type { PresentationRuntime } from "../installation/PresentationRuntime.ts"
import { VanteloRuntimeBootstrapError } from "../installation/VanteloRuntimeBootstrapError.ts"
import { pythonExecutable } from "../testing/pythonExecutable.ts"
import { skillPackFiles } from "../testing/skillPackFiles.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import {
  createVanteloRuntimeDiagnostics,
  type RuntimeDiagnosticsDependencies,
} from "./createVanteloRuntimeDiagnostics.ts"
import { fixedDazUrezidProbe, fixedPythonProbe } from "./runtimeProbes.ts"

const runtime: PresentationRuntime = {
  pythonExecutable: "/runtime/python3",
  userDataRoot: "/user",
  bundledDazUrezidRoot: "/packs",
  pythonVersion: "3.12.4",
  dazUrezidVersion: "6.4.0",
}
const working: RuntimeDiagnosticsDependencies = {
  bootstrap: async () => runtime,
  probePython: async () => {},
  probeDazUrezid: async () => {},
  now: () => new Date("2026-03-01T09:00:00Z"),
  onFailure: () => {},
}
const diagnose = (
  dependencies: Partial<RuntimeDiagnosticsDependencies> = {},
  options: Partial<BootstrapOptions> = {},
) => {
  const paths = { userDataRoot: "/user", resourcesPath: "/resources", packaged: false, env: {} }
  return createVanteloRuntimeDiagnostics({ ...paths, ...options }, { ...working, ...dependencies })
}

const systemError = (code: string) => Object.assign(new Error(code), { code })
const bootstrapError = (...args: ConstructorParameters<typeof VanteloRuntimeBootstrapError>) =>
  new VanteloRuntimeBootstrapError(...args)
const failsWith = (error: unknown) => ({ bootstrap: () => Promise.reject(error) })

describe("the runtime status", () => {
  it("names both versions of a runtime that is ready", async () => {
    const diagnostics = diagnose()
    expect(await diagnostics.getRuntimeStatus()).toMatchObject({ state: "unavailable", canRetry: true })
    expect(await diagnostics.initialize()).toBe(runtime)
    const status = await diagnostics.getRuntimeStatus()
    expect(vanteloRuntimeStatusSchema.parse(status)).toEqual({
      state: "ready",
      components: [
        { component: "python", state: "ready", version: "3.12.4" },
        { component: "daz-urezid", state: "ready", version: "6.4.0" },
      ],
      canRetry: false,
      restartRequired: false,
      checkedAt: "2026-03-01T09:00:00.000Z",
    })
  })

  const install = (cause: unknown) =>
    bootstrapError("RUNTIME_INSTALL_FAILED", "Failed to install bundled daz-urezid runtime", {
      component: "daz-urezid",
      cause,
    })
  it.each<[string, unknown, readonly [string, string]]>([
    [
      "a full disk",
      install(new Error("copy", { cause: systemError("ENOSPC") })),
      ["UNKNOWN", "INSUFFICIENT_DISK_SPACE"],
    ],
    ["a locked folder", systemError("EBUSY"), ["INSTALL_LOCATION_UNAVAILABLE", "INSTALL_LOCATION_UNAVAILABLE"]],
    ["an installation that failed for other reasons", install(new Error("?")), ["UNKNOWN", "UNKNOWN"]],
    [
      "a damaged installation",
      bootstrapError("CORRUPT_INSTALLED_RUNTIME", "Installed python runtime failed", { component: "python" }),
      ["CORRUPT_RUNTIME", "UNKNOWN"],
    ],
    [
      "a missing manifest",
      bootstrapError("INVALID_BUNDLED_RUNTIME", "Invalid bundled runtime manifest", {}),
      ["UNSUPPORTED_VERSION", "UNSUPPORTED_VERSION"],
    ],
    [
      "a damaged pack",
      bootstrapError("INVALID_BUNDLED_RUNTIME", "Invalid daz-urezid runtime tree", { component: "daz-urezid" }),
      ["UNKNOWN", "INVALID_BUNDLED_RUNTIME"],
    ],
  ])("tells %s by its component", async (_what, error, codes) => {
    const diagnostics = diagnose(failsWith(error))
    expect(await diagnostics.initialize()).toBeUndefined()
    const status = await diagnostics.getRuntimeStatus()
    expect(status).toMatchObject({ state: "unavailable", canRetry: true, restartRequired: false })
    expect(status.components.map(({ failureCode }) => failureCode)).toEqual(codes)
  })

  it("is final on a platform without a runtime", async () => {
    const diagnostics = diagnose({ bootstrap: async () => undefined }, { packaged: true, platform: "linux" })
    const { runtime: status, checks } = await diagnostics.runRuntimeSelfTest()
    expect(status).toMatchObject({ state: "unsupported", canRetry: false })
    expect(checks).toEqual([{ check: "bootstrap", state: "failed", failureCode: "UNSUPPORTED_PLATFORM" }])
  })
})

describe("a self-test", () => {
  it("asks for a restart when the runtime came after the start", async () => {
    let found: PresentationRuntime | undefined
    const diagnostics = diagnose({ bootstrap: async () => found })
    await diagnostics.initialize()
    found = runtime
    const { runtime: status, checks } = await diagnostics.runRuntimeSelfTest()
    expect(status).toMatchObject({ state: "ready", restartRequired: true })
    expect(checks.map(({ check, state }) => [check, state])).toEqual([
      ["bootstrap", "passed"],
      ["python", "passed"],
      ["daz-urezid-contract", "passed"],
    ])
    expect(diagnostics.presentationRuntime).toBe(runtime)
  })

  it("ends with the first component that doesn't work", async () => {
    const diagnostics = diagnose({ probePython: fixedPythonProbe })
    await diagnostics.initialize()
    const { runtime: status, checks } = await diagnostics.runRuntimeSelfTest()
    expect(status).toMatchObject({
      state: "unavailable",
      components: [
        { component: "python", state: "unavailable", version: "3.12.4", failureCode: "PYTHON_DEPENDENCIES_MISSING" },
        { component: "daz-urezid", state: "ready", version: "6.4.0" },
      ],
      canRetry: true,
      restartRequired: false,
    })
    expect(checks.at(-1)).toEqual({ check: "python", state: "failed", failureCode: "PYTHON_DEPENDENCIES_MISSING" })
    expect(checks).toHaveLength(2)
    expect(await diagnostics.getRuntimeStatus()).toBe(status)
  })

  it("survives a probe that breaks, and tells the logs why", async () => {
    const reasons: unknown[] = []
    const broken = new Error("?")
    const onFailure = (error: unknown) => void reasons.push(error)
    const { checks } = await diagnose({
      probeDazUrezid: () => Promise.reject(broken),
      onFailure,
    }).runRuntimeSelfTest()
    expect(checks.at(-1)).toEqual({ check: "daz-urezid-contract", state: "failed", failureCode: "SELF_TEST_FAILED" })
    await diagnose({ ...failsWith(broken), onFailure }).initialize()
    await diagnose({ bootstrap: async () => undefined, onFailure }).initialize()
    expect(reasons).toEqual([broken, broken, expect.objectContaining({ message: expect.stringContaining("Python") })])
  })
})

describe("a probe", () => {
  it.each([
    ["passes an interpreter that imports everything", "echo vantelo-runtime-ok", true],
    ["fails one that says more", "echo hello; echo vantelo-runtime-ok", false],
    ["fails one that ends with an error", "echo vantelo-runtime-ok; exit 1", false],
  ])("%s", async (_what, script, passes) => {
    using folder = temporaryFolder({ python3: `#!/bin/sh\n${script}\n` })
    const python = join(folder.path, "python3")
    chmodSync(python, 0o755)
    const probe = fixedPythonProbe({ ...runtime, pythonExecutable: python })
    if (passes) await expect(probe).resolves.toBeUndefined()
    else await expect(probe).rejects.toMatchObject({ code: "PYTHON_DEPENDENCIES_MISSING" })
  })

  it("passes the interpreter that makes the decks of these tests", async () => {
    await expect(fixedPythonProbe({ ...runtime, pythonExecutable })).resolves.toBeUndefined()
  })

  it("looks for the installed pack first and then for the shipped one", async () => {
    using folder = temporaryFolder({
      ...skillPackFiles("user/runtime/daz-urezid/6.4.0/skills/daz-urezid"),
      ...skillPackFiles("packs/6.4.0/skills/daz-urezid"),
    })
    const at = (path: string) => join(folder.path, path)
    const probe = () => fixedDazUrezidProbe({ ...runtime, userDataRoot: at("user"), bundledDazUrezidRoot: at("packs") })
    await expect(probe()).resolves.toBeUndefined()
    rmSync(at("user/runtime/daz-urezid/6.4.0/skills/daz-urezid/SKILL.md"))
    await expect(probe()).rejects.toMatchObject({ code: "DAZ_UREZID_CONTRACT_INVALID" })
    rmSync(at("user"), { recursive: true })
    await expect(probe()).resolves.toBeUndefined()
    rmSync(at("packs"), { recursive: true })
    await expect(probe()).rejects.toMatchObject({ code: "DAZ_UREZID_CONTRACT_INVALID" })
  })
})
