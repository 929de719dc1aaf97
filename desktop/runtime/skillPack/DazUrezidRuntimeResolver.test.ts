import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { skillPackFiles } from "../testing/skillPackFiles.ts"
import { temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { dazUrezidManifestSchema } from "./dazUrezidManifestSchema.ts"
import { type DazUrezidAcquirer, DazUrezidRuntimeResolver } from "./DazUrezidRuntimeResolver.ts"
import { describeSkillPack } from "./describeSkillPack.ts"

const shipped = "packs/6.4.0/skills/daz-urezid"
const installed = "user/runtime/daz-urezid/6.4.0/skills/daz-urezid"

/** An application that was shipped with a pack and has installed none. */
const application = async (acquirer?: DazUrezidAcquirer) => {
  const folder = temporaryFolder({ ...skillPackFiles(shipped), "user/.keep": "" })
  const at = (path: string) => join(folder.path, path)
  const manifest = dazUrezidManifestSchema.parse((await describeSkillPack(at(shipped))).manifest)
  const resolver = new DazUrezidRuntimeResolver({
    manifest,
    userDataRoot: at("user"),
    bundledRoot: at("packs"),
    acquirer,
  })
  return {
    at,
    resolve: (dazUrezidVersion = "6.4.0", projectPath = at("project")) =>
      resolver.resolve({ id: "1", projectPath, dazUrezidVersion }),
    versions: () => readdirSync(at("user/runtime/daz-urezid")),
    [Symbol.dispose]: folder[Symbol.dispose],
  }
}

describe("the resolver", () => {
  it("installs a shipped version once for all who ask at the same time", async () => {
    using app = await application()
    const [first, second] = await Promise.all([app.resolve(), app.resolve()])
    expect(first).toMatchObject({ version: "6.4.0", skillRoot: app.at(installed) })
    expect(first?.capabilities).toContain("generate-pptx.quick")
    expect(second?.skillRoot).toBe(first?.skillRoot)
    expect(app.versions()).toEqual(["6.4.0"])

    rmSync(app.at("packs"), { recursive: true })
    expect((await app.resolve()).skillRoot).toBe(app.at(installed))
  })

  it("refuses a damaged installation and leaves its repair to the start", async () => {
    using app = await application()
    await app.resolve()
    writeFiles(app.at(installed), { "scripts/svg_to_pptx.py": "print('changed')" })
    await expect(app.resolve()).rejects.toMatchObject({
      name: "DazUrezidAdapterError",
      code: "INVALID_RUNTIME",
      message: `Invalid DAZ Urezid skill root: ${app.at(installed)}`,
      cause: { message: "runtime tree checksum does not match the manifest" },
    })
    expect(existsSync(app.at(installed))).toBe(true)
  })

  it("refuses a pack that lies outside its root or lacks a script", async () => {
    using app = await application()
    await app.resolve()
    renameSync(app.at("user/runtime"), app.at("elsewhere"))
    symlinkSync(app.at("elsewhere"), app.at("user/runtime"))
    await expect(app.resolve()).rejects.toMatchObject({
      cause: { message: "runtime path escapes its configured root" },
    })
    rmSync(app.at("user/runtime"))
    rmSync(app.at(`${shipped}/scripts/confirm_ui/server.py`))
    mkdirSync(app.at(`${shipped}/scripts/confirm_ui/server.py`))
    await expect(app.resolve()).rejects.toMatchObject({
      code: "INVALID_RUNTIME",
      cause: { message: "runtime contract path is not a file: scripts/confirm_ui/server.py" },
    })
    expect(app.versions()).toEqual([])
  })

  it("asks its acquirer, if it has one, for a version that wasn't shipped", async () => {
    using app = await application()
    rmSync(app.at("packs"), { recursive: true })
    await expect(app.resolve()).rejects.toMatchObject({
      code: "RUNTIME_NOT_FOUND",
      message: "DAZ Urezid runtime is not installed: 6.4.0",
    })
    expect(app.versions()).toEqual([])

    using online = await application({
      acquire: async ({ tag, requiredSubpath, destinationSkillRoot }) => {
        expect([tag, requiredSubpath, readdirSync(destinationSkillRoot)]).toEqual(["v6.4.0", "skills/daz-urezid", []])
        writeFiles(destinationSkillRoot, skillPackFiles("."))
      },
    })
    rmSync(online.at("packs"), { recursive: true })
    expect((await online.resolve()).skillRoot).toBe(online.at(installed))

    const noNetwork = new Error("no network")
    using offline = await application({ acquire: () => Promise.reject(noNetwork) })
    rmSync(offline.at("packs"), { recursive: true })
    await expect(offline.resolve()).rejects.toMatchObject({
      code: "RUNTIME_INSTALL_FAILED",
      message: "Failed to install DAZ Urezid runtime 6.4.0",
      cause: noNetwork,
    })
  })

  it("looks at no file for a version or project that can't be", async () => {
    using app = await application()
    await expect(app.resolve("constructor")).rejects.toMatchObject({
      code: "UNSUPPORTED_VERSION",
      message: "DAZ Urezid version is not declared in the manifest: constructor",
    })
    await expect(app.resolve("6.4.0", "project")).rejects.toMatchObject({
      code: "INVALID_PROJECT_PATH",
      message: "Project path must be absolute",
    })
    await expect(app.resolve(" ")).rejects.toMatchObject({
      code: "INVALID_PROJECT_PATH",
      message: "Invalid project runtime reference",
    })
    expect(readdirSync(app.at("user"))).toEqual([".keep"])
  })
})
