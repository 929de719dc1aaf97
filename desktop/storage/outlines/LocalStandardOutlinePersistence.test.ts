/*
 * Runs the outline store against a temporary database and project folder, so that SQL constraints,
 * rollback and file checks take part. The first group saves outlines and reads them back by
 * revision, and the second asks for the plan that joins an outline with the slides in the database
 * and their files. `using` disposes of the storage when a test ends, even if an expectation has
 * failed.
 */
import { createHash } from "node:crypto"
import { readFileSync, renameSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { describe, expect, it } from "vitest"
import { LocalStandardOutlinePersistence } from "./LocalStandardOutlinePersistence.ts"
import { addSlides, outlineOf } from "../testing/exampleRecords.ts"
import { nextState, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"

/**
 * The outline and the event are both made from the new project, so their ids and revision agree
 * and `save` accepts the change. Its `project` can serve as the `previousProject` of a next
 * change.
 */
const outlineChange = (previousProject: ProjectSnapshot) => {
  const project = nextState(previousProject, { pageCount: 8 })
  return { previousProject, project, outline: outlineOf(project, 8), event: statusEvent(project) }
}

describe("an outline", () => {
  it("takes the place of that of the revision before", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardOutlinePersistence(storage.database)
    const first = outlineChange(await storage.addProject())
    await store.save(first)
    const second = outlineChange(first.project)
    // Saved from the last page to the first, so the comparison below holds only if `load` sorts by
    // page number.
    await store.save({ ...second, outline: second.outline.toReversed() })
    expect(await store.load(second.project.id, second.project.statusRevision)).toEqual(second.outline)
    // The second save has deleted the rows of the earlier revision, so asking for it gives an
    // empty list and no error.
    expect(await store.load(second.project.id, first.project.statusRevision)).toEqual([])
  })

  it("is refused with pages or an event of something else", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardOutlinePersistence(storage.database)
    const change = outlineChange(await storage.addProject())
    // Each entry spoils one thing: the revision of the pages, their project id, or the session of
    // the event.
    const wrong = [
      { outline: outlineOf(change.previousProject, 8) },
      { outline: outlineOf({ ...change.project, id: "another" }, 8) },
      { event: { ...change.event, sessionId: "another" } },
    ]
    for (const fields of wrong) {
      await expect(store.save({ ...change, ...fields })).rejects.toThrow(
        "Outline records belong to another Project, revision or Session",
      )
    }
    // Here all pages belong to the project, so the checks before the write pass. Page 1 is there
    // twice, and it is the database that refuses the ninth page.
    const twice = [...change.outline, ...outlineOf(change.project, 1)]
    await expect(store.save({ ...change, outline: twice })).rejects.toThrow("UNIQUE")
    // The eight pages inserted before the failure must be gone too.
    expect(await store.load(change.project.id, change.project.statusRevision)).toEqual([])
  })
})

describe("a generation plan", () => {
  it("sets the latest outline beside the pages that are drawn already", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardOutlinePersistence(storage.database)
    const previousProject = await storage.addProject()
    const empty = { outline: [], generatedPageNumbers: [], generatedArtifacts: [] }
    // A project with neither outline nor slides has an empty plan; only an unknown project, as at
    // the end of this test, is an error.
    expect(await store.loadGenerationPlan(previousProject.id)).toEqual(empty)
    const { project, ...change } = outlineChange(previousProject)
    await store.save({ project, ...change })
    const slides = addSlides(storage.database, project, 3)
    expect(await store.loadGenerationPlan(project.id)).toEqual({
      outline: change.outline,
      generatedPageNumbers: [1, 2, 3],
      generatedArtifacts: slides.map(({ pageKey, file }) => ({
        pageKey,
        outputDigest: createHash("sha256")
          .update(readFileSync(join(project.projectPath, "svg_output", file)))
          .digest("hex"),
      })),
    })
    await expect(store.loadGenerationPlan("another")).rejects.toThrow("Project not found")
  })

  it("reads no page from outside the project", async () => {
    using storage = temporaryStorage()
    const store = new LocalStandardOutlinePersistence(storage.database)
    const project = await storage.addProject({ pageCount: 3 })
    const [slide] = addSlides(storage.database, project, 1)
    const page = join(project.projectPath, "svg_output", String(slide?.file))
    // The row and the file name stay valid, and only the file behind the name moves out. A check
    // of the text of the path alone would miss this.
    renameSync(page, join(storage.path, "outside.svg"))
    symlinkSync(join(storage.path, "outside.svg"), page)
    await expect(store.loadGenerationPlan(project.id)).rejects.toThrow("Generated SVG escapes the Project")
    // Now the stored path itself is wrong. It fails by its form, with another message, before the
    // file system is asked.
    storage.database.exec("UPDATE slides SET svg_source_path = 'svg_output/../x.svg'")
    await expect(store.loadGenerationPlan(project.id)).rejects.toThrow("Generated SVG path is invalid")
  })
})
