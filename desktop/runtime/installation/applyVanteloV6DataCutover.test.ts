import { existsSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { type Files, temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { openProductDatabase } from "../../storage/openProductDatabase.ts"
import { applyVanteloV6DataCutover } from "./applyVanteloV6DataCutover.ts"

const marker = "runtime/.vantelo-data-cutover-daz-urezid-v6.4.0"
const projectOf = (dazUrezidVersion: string) => JSON.stringify({ schemaVersion: 1, dazUrezidVersion })

const cutOver = async (files: Files) => {
  const folder = temporaryFolder(files)
  return { folder, result: await applyVanteloV6DataCutover(folder.path, "6.4.0") }
}

describe("the data cutover", () => {
  it("removes what earlier builds left, once", async () => {
    const { folder, result } = await cutOver({
      "database/vantelo.db": "",
      "projects/1/project.json": projectOf("6.3.1"),
      "drafts.sqlite-wal": "",
      "settings/vantelo-model.json": "{}",
      "runtime/python/3.11.0/python.exe": "",
      "runtime/daz-urezid/6.3.1/skills": "",
      "runtime/daz-urezid/6.4.0/skills": "",
      "runtime/daz-urezid/6.4.0.corrupt-1f/skills": "",
    })
    using _cleanUp = folder
    const packs = ["6.3.1", "6.4.0.corrupt-1f"].map((name) => join("runtime", "daz-urezid", name))
    expect(result).toEqual({
      applied: true,
      deleted: ["database", "projects", "drafts.sqlite-wal", ...packs],
      markerPath: join(folder.path, marker),
    })
    expect(readdirSync(folder.path).toSorted()).toEqual(["runtime", "settings"])
    expect(readdirSync(join(folder.path, "runtime")).toSorted()).toEqual([
      ".vantelo-data-cutover-daz-urezid-v6.4.0",
      "daz-urezid",
      "python",
    ])
    expect(readFileSync(join(folder.path, marker), "utf8")).toBe(`{"cutover":"daz-urezid-v6.4.0"}\n`)

    writeFiles(folder.path, { "database/vantelo.db": "new" })
    expect(await applyVanteloV6DataCutover(folder.path, "6.4.0")).toMatchObject({ applied: false, deleted: [] })
    expect(existsSync(join(folder.path, "database/vantelo.db"))).toBe(true)
  })

  it("keeps projects that this build made before its runtime could be installed", async () => {
    const { folder, result } = await cutOver({
      "database/vantelo.db": "",
      "projects/1/project.json": projectOf("6.4.0"),
      "runtime/daz-urezid/6.3.1/skills": "",
    })
    using _cleanUp = folder
    expect(result).toMatchObject({ applied: true, deleted: [join("runtime", "daz-urezid", "6.3.1")] })
    expect(readdirSync(folder.path).toSorted()).toEqual(["database", "projects", "runtime"])
  })

  it.each<[string, Files]>([
    ["a project that can't be read", { "projects/1/project.json": "{", "projects/2/project.json": projectOf("6.3.1") }],
    [
      "a database that can't be read",
      { "database/vantelo.db": "garbage", "projects/1/project.json": projectOf("6.3.1") },
    ],
  ])("keeps everything beside %s", async (_, files) => {
    const { folder, result } = await cutOver(files)
    using _cleanUp = folder
    expect(result.deleted).toEqual([])
  })

  it("keeps the templates of a user without projects, whose runtime was deleted", async () => {
    using folder = temporaryFolder({ "templates/mine/design_spec.md": "" })
    openProductDatabase(join(folder.path, "database/vantelo.db")).close()
    expect(await applyVanteloV6DataCutover(folder.path, "6.4.0")).toMatchObject({ applied: true, deleted: [] })
  })

  it("only marks a new folder", async () => {
    const { folder, result } = await cutOver({})
    using _cleanUp = folder
    expect(result).toMatchObject({ applied: true, deleted: [] })
  })

  it("touches nothing without a proved runtime or a folder of its own", async () => {
    using folder = temporaryFolder({ "projects/1/project.json": "" })
    await expect(applyVanteloV6DataCutover(folder.path, "development")).rejects.toThrow(
      "Vantelo v6 data cutover requires a verified DAZ Urezid v6.4.0 runtime",
    )
    await expect(applyVanteloV6DataCutover("user", "6.4.0")).rejects.toThrow("Vantelo userData root must be absolute")
    await expect(applyVanteloV6DataCutover("/tmp/..", "6.4.0")).rejects.toThrow(
      "Vantelo userData root cannot be a filesystem root",
    )
    expect(readdirSync(folder.path)).toEqual(["projects"])
  })
})
