import { randomUUID } from "node:crypto"
import { mkdirSync, renameSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { slideImageResourceSchema } from "@vantelo/contracts/slideEditing"
import { someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { listStoredEditorImageResources, resolveStoredImageResources, validateImagePath } from "./imageResources.ts"
import { XmlSvgEditTransformer } from "./XmlSvgEditTransformer.ts"

/** A project with pictures, of which `add` makes one. */
const illustratedProject = async (storage: ReturnType<typeof temporaryStorage>) => {
  const { database } = storage
  const project = await storage.addProject()
  const at = (path: string) => join(project.projectPath, path)
  const add = (path: string, { size = 3, type = "image", status = "READY", projectId = project.id } = {}) => {
    const id = randomUUID()
    database
      .prepare(
        `INSERT INTO resources (id, project_id, type, name, path, status, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(id, projectId, type, path, path, status, someTime, someTime)
    const isOurs = /^(?:images|sources\/extracted-images)\/[^/]+$/.test(path)
    if (isOurs) {
      writeFileSync(at(path), "abc".slice(0, size))
      truncateSync(at(path), size)
    }
    return id
  }
  const list = () => listStoredEditorImageResources(database, project)
  const resolve = (...ids: string[]) => resolveStoredImageResources(database, project, ids)
  return { project, at, add, list, resolve }
}

describe("the pictures to choose from", () => {
  it("are those that are available, with previews of the small ones", async () => {
    using storage = temporaryStorage()
    const { add, list } = await illustratedProject(storage)
    const other = await storage.addProject()
    add("images/sound.png", { type: "audio" })
    add("images/failed.png", { status: "FAILED" })
    add("images/theirs.png", { projectId: other.id })
    const previews = new Map<string, string | undefined>([
      [add("images/a.PNG", { type: "IMAGE" }), "data:image/png;base64,YWJj"],
      [add("sources/extracted-images/b.jpeg", { status: "DOWNLOADED" }), "data:image/jpeg;base64,YWJj"],
      [add("images/empty.gif", { size: 0 }), undefined],
      [add("images/large.png", { size: 2 ** 21 + 1 }), undefined],
    ])
    const resources = await list()
    expect(resources.map(({ id }) => id)).toEqual([...previews.keys()].toSorted())
    for (const resource of resources) {
      expect(slideImageResourceSchema.parse(resource).previewUrl).toBe(previews.get(resource.id))
    }
  })

  it("go without those that can't be used", async () => {
    using storage = temporaryStorage()
    const { add, list, at } = await illustratedProject(storage)
    const good = add("images/good.png")
    add("images/gone.png")
    rmSync(at("images/gone.png"))
    add("images/icon.svg")
    add("images/huge.png", { size: 50 * 2 ** 20 + 1 })
    add("images/link.png")
    rmSync(at("images/link.png"))
    symlinkSync(at("images/good.png"), at("images/link.png"))
    expect((await list()).map(({ id }) => id)).toEqual([good])
  })

  it("are no more than the page takes", async () => {
    using storage = temporaryStorage()
    const { add, list } = await illustratedProject(storage)
    for (let number = 0; number <= 500; number++) add(`images/${number}.png`)
    expect(await list()).toHaveLength(500)
  })

  it.each(["../secrets.png", "images/sub/a.png", "./images/a.png", "/images/a.png", "a.png", "images/"])(
    "aren't listed beside the path %j, which no picture has",
    async (path) => {
      using storage = temporaryStorage()
      const { add, list } = await illustratedProject(storage)
      add(path)
      await expect(list()).rejects.toThrow("outside an allowed project image directory")
    },
  )
})

describe("a picture's reference", () => {
  it("can be put into a page, whatever the picture is called", async () => {
    using storage = temporaryStorage()
    const { add, resolve } = await illustratedProject(storage)
    const id = add("images/it's my 照片 (1)!*&#~.png")
    const [reference, again, ...others] = await resolve(id, id)
    const svgHref = "../images/it%27s%20my%20%E7%85%A7%E7%89%87%20%281%29%21%2A%26%23~.png"
    expect([reference, again, others]).toEqual([{ id, svgHref }, { id, svgHref }, []])
    const page = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><image id="i" href="../images/a.png" width="9" height="9"/></svg>`
    const command = { type: "replace-image", elementId: "i", resourceId: id } as const
    expect(new XmlSvgEditTransformer().apply(page, [command], [reference!]).svg).toContain(`href="${svgHref}"`)
  })

  it("is left out for ids without an available picture, and refused without a sound file", async () => {
    using storage = temporaryStorage()
    const { at, add, resolve } = await illustratedProject(storage)
    const sound = add("images/sound.png", { type: "audio" })
    const failed = add("images/failed.png", { status: "FAILED" })
    expect(await resolve(randomUUID(), sound, failed)).toEqual([])

    const [good, link, huge] = [add("images/a.png"), add("images/b.png"), add("images/c.png", { size: 2 ** 26 })]
    rmSync(at("images/b.png"))
    symlinkSync(at("images/a.png"), at("images/b.png"))
    for (const id of [link, huge]) await expect(resolve(good, id)).rejects.toThrow("must be a bounded regular file")
    await expect(resolve(add("images/d.tiff"))).rejects.toThrow("type is not supported")

    mkdirSync(at("elsewhere"))
    renameSync(at("images"), at("elsewhere/images"))
    symlinkSync(at("elsewhere/images"), at("images"))
    await expect(resolve(good)).rejects.toThrow("directory escapes the project")
  })

  it("comes from a path in plain form", () => {
    expect(validateImagePath("images\\photo.PNG")).toBe("images/photo.PNG")
  })
})
