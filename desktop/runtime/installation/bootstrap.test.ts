import { spawnSync } from "node:child_process"
import { existsSync, readdirSync, renameSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { type Files, temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { computePythonRuntimeTreeSha256 } from "../trees/pythonTree.ts"
import { computeDazUrezidTreeSha256 } from "../trees/skillTree.ts"
import { type BootstrapOptions, bootstrapVanteloPresentationRuntime } from "./bootstrapVanteloPresentationRuntime.ts"
import { installVersionedRuntime } from "./installVersionedRuntime.ts"

const shippedFiles: Files = {
  "resources/runtime/python/bin/python3": "#!",
  "resources/runtime/python/lib/os.py": "os",
  "resources/runtime/daz-urezid/6.4.0/skills/daz-urezid/SKILL.md": "skill",
}

/** A packaged application with its resources and an empty user-data folder. */
const application = async (manifestChanges: object = {}) => {
  const folder = temporaryFolder(shippedFiles)
  const at = (...path: string[]) => join(folder.path, ...path)
  const manifest = {
    schemaVersion: 1,
    platform: "macos-arm64",
    python: {
      version: "3.12.4",
      treeSha256: await computePythonRuntimeTreeSha256(at("resources/runtime/python")),
    },
    dazUrezid: {
      version: "6.4.0",
      treeSha256: await computeDazUrezidTreeSha256(at("resources/runtime/daz-urezid/6.4.0/skills/daz-urezid")),
    },
    ...manifestChanges,
  }
  writeFileSync(at("resources/runtime/runtime-manifest.json"), JSON.stringify(manifest))
  const options = {
    userDataRoot: at("user"),
    resourcesPath: at("resources"),
    packaged: true,
    platform: "darwin",
    arch: "arm64",
  }
  return {
    at,
    start: (changes: Partial<BootstrapOptions> = {}) => bootstrapVanteloPresentationRuntime({ ...options, ...changes }),
    [Symbol.dispose]: folder[Symbol.dispose],
  }
}

describe("a packaged start", () => {
  it("installs both components once and finds them again", async () => {
    using app = await application()
    const runtime = await app.start()
    expect(runtime).toEqual({
      pythonExecutable: app.at("user/runtime/python/3.12.4/bin/python3"),
      userDataRoot: app.at("user"),
      bundledDazUrezidRoot: app.at("resources/runtime/daz-urezid"),
      pythonVersion: "3.12.4",
      dazUrezidVersion: "6.4.0",
    })
    const skill = app.at("user/runtime/daz-urezid/6.4.0/skills/daz-urezid/SKILL.md")
    const { ino } = statSync(skill)
    expect(await app.start()).toEqual(runtime)
    expect(statSync(skill).ino).toBe(ino)
    expect(readdirSync(app.at("user/runtime/python"))).toEqual(["3.12.4"])
  })

  it("replaces a damaged installation and keeps it aside", async () => {
    using app = await application()
    await app.start()
    writeFiles(app.at("user/runtime/python/3.12.4"), { "lib/extra.py": "" })
    await app.start({ id: () => "1f" })
    expect(readdirSync(app.at("user/runtime/python")).toSorted()).toEqual(["3.12.4", "3.12.4.corrupt-1f"])
    expect(existsSync(app.at("user/runtime/python/3.12.4/lib/extra.py"))).toBe(false)
  })

  it("installs nothing from resources that don't match their digest", async () => {
    using app = await application()
    symlinkSync("os.py", app.at("resources/runtime/python/lib/link.py"))
    await expect(app.start()).rejects.toMatchObject({
      name: "VanteloRuntimeBootstrapError",
      code: "INVALID_BUNDLED_RUNTIME",
      message: "Invalid python runtime tree",
      component: "python",
      cause: { message: "Python runtime tree contains a symbolic link" },
    })
    expect(readdirSync(app.at("user/runtime"), { recursive: true })).toEqual(["python"])
  })

  it("needs the interpreter itself", async () => {
    using app = await application({ platform: "windows-x64" })
    await expect(app.start()).rejects.toMatchObject({
      code: "INVALID_BUNDLED_RUNTIME",
      message: "Bundled Python executable is missing",
      component: "python",
    })
  })

  it.each<[string, object, string]>([
    ["another schema", { schemaVersion: 2 }, "unsupported manifest"],
    ["an unknown platform", { platform: "linux-x64" }, "unsupported manifest"],
    ["a component that is a list", { python: [] }, "expected object"],
    ["a version with a suffix", { python: { version: "3.12.4-rc1", treeSha256: "a".repeat(64) } }, "invalid version"],
    ["a digest in capitals", { dazUrezid: { version: "6.4.0", treeSha256: "A".repeat(64) } }, "invalid SHA-256"],
  ])("refuses a manifest with %s", async (_what, changes, cause) => {
    using app = await application(changes)
    await expect(app.start()).rejects.toMatchObject({
      code: "INVALID_BUNDLED_RUNTIME",
      message: "Invalid bundled runtime manifest",
      component: undefined,
      cause: { message: expect.stringContaining(cause) },
    })
  })

  it("has no runtime on other platforms, and wants absolute folders on its own", async () => {
    using app = await application()
    expect(await app.start({ arch: "x64" })).toBeUndefined()
    await expect(app.start({ resourcesPath: "resources" })).rejects.toThrow("resourcesPath must be absolute")
  })
})

describe("an installation", () => {
  const target = (at: (...path: string[]) => string) => ({
    component: "python" as const,
    sourceRoot: at("resources/runtime/python"),
    targetRoot: at("user/3.12.4"),
    id: () => "1f",
  })

  it("gives way to a faster one that is whole", async () => {
    using app = await application()
    const options = target(app.at)
    const digest = async (root: string) => {
      // While our copy is being proved, another process puts its own into place.
      if (root.includes(".install-")) writeFiles(options.targetRoot, { winner: "" })
      return "same"
    }
    await installVersionedRuntime({ ...options, expectedSha256: "same", digest })
    expect(readdirSync(app.at("user"))).toEqual(["3.12.4"])
    expect(readdirSync(options.targetRoot)).toEqual(["winner"])
  })

  it("goes on when another has moved the damaged one aside", async () => {
    using app = await application()
    const options = target(app.at)
    writeFiles(options.targetRoot, { damaged: "" })
    const digest = async (root: string) => {
      if (!existsSync(join(root, "damaged"))) return "same"
      renameSync(root, app.at("user/aside"))
      return "other"
    }
    await installVersionedRuntime({ ...options, expectedSha256: "same", digest })
    expect(readdirSync(app.at("user")).toSorted()).toEqual(["3.12.4", "aside"])
  })

  it("removes what ended processes have begun, and nothing else", async () => {
    using app = await application()
    const { pid: ended } = spawnSync(process.execPath, ["--version"])
    const uuid = "3f0b1c52-0a51-4b61-9d0f-0f1f6a1f7c11"
    const kept = [`.3.12.4.install-${process.ppid}-${uuid}`, `.3.12.4.install-${process.pid}-${uuid}`, "3.12.3"]
    const abandoned = [`.3.12.3.install-${ended}-${uuid}`, `.3.12.4.install-${ended}-a1B2c3`]
    writeFiles(app.at("user"), Object.fromEntries([...kept, ...abandoned].map((name) => [`${name}/lib/os.py`, ""])))
    await installVersionedRuntime({ ...target(app.at), expectedSha256: "same", digest: async () => "same" })
    expect(readdirSync(app.at("user")).toSorted()).toEqual([...kept, "3.12.4"].toSorted())
  })

  it("names what the system refused and leaves no copy behind", async () => {
    using app = await application()
    const options = target(app.at)
    writeFiles(app.at("user"), { ".3.12.4.install-1f": "in the way" })
    const installing = installVersionedRuntime({ ...options, expectedSha256: "same", digest: async () => "same" })
    await expect(installing).rejects.toMatchObject({
      code: "RUNTIME_INSTALL_FAILED",
      message: "Failed to install bundled python runtime",
      cause: { code: "EEXIST" },
    })
    expect(readdirSync(app.at("user"))).toEqual([])
  })
})

describe("a development start", () => {
  const python = "interpreter"
  const start = async (env: (at: (path: string) => string) => NodeJS.ProcessEnv) => {
    using folder = temporaryFolder({ [python]: "", "packs/6.4.0/skills/daz-urezid/SKILL.md": "" })
    const at = (path: string) => join(folder.path, path)
    const options = { userDataRoot: at("user"), resourcesPath: at("resources"), packaged: false }
    const runtime = await bootstrapVanteloPresentationRuntime({ ...options, env: env(at) })
    return runtime && JSON.parse(JSON.stringify(runtime).replaceAll(folder.path, ""))
  }

  it("takes what the environment names", async () => {
    expect(await start((at) => ({ VANTELO_PYTHON_PATH: at(python) }))).toEqual({
      pythonExecutable: "/interpreter",
      userDataRoot: "/user",
      bundledDazUrezidRoot: "/resources/runtime/daz-urezid",
      pythonVersion: "development",
      dazUrezidVersion: "development",
    })
    const named = (at: (path: string) => string) => ({
      VANTELO_PYTHON_PATH: at(python),
      VANTELO_PYTHON_VERSION: "3.12.4",
      VANTELO_DAZ_UREZID_VERSION: "6.4.0",
      VANTELO_DAZ_UREZID_BUNDLED_ROOT: at("packs/"),
      VANTELO_DAZ_UREZID_USER_DATA_ROOT: at("sources"),
    })
    expect(await start(named)).toMatchObject({
      userDataRoot: "/sources",
      bundledDazUrezidRoot: "/packs",
      pythonVersion: "3.12.4",
      dazUrezidVersion: "6.4.0",
    })
  })

  it.each<[string, NodeJS.ProcessEnv]>([
    ["no interpreter", { VANTELO_PYTHON_PATH: undefined }],
    ["a relative interpreter", { VANTELO_PYTHON_PATH: "python3" }],
    ["a missing interpreter", { VANTELO_PYTHON_PATH: "/missing/python3" }],
    ["a relative install root", { VANTELO_DAZ_UREZID_USER_DATA_ROOT: "user" }],
    ["packs that aren't there", { VANTELO_DAZ_UREZID_BUNDLED_ROOT: "/missing" }],
  ])("has no runtime with %s", async (_what, env) => {
    expect(await start((at) => ({ VANTELO_PYTHON_PATH: at(python), ...env }))).toBeUndefined()
  })

  it("refuses a version that is none", async () => {
    const env = (at: (path: string) => string) => ({ VANTELO_PYTHON_PATH: at(python), VANTELO_PYTHON_VERSION: "3.12" })
    await expect(start(env)).rejects.toThrow("invalid development runtime version")
  })
})
