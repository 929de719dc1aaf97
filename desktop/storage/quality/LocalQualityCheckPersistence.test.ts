/*
 * Saves the result of a quality check and reads it back through the quality center, then tries
 * results that don't fit together. Each test starts from `checkedProject`, which gives a change
 * that is valid as it stands; a test replaces only the fields it is about. The refused ones
 * compare the whole storage before and after, so that half a result can't go unnoticed.
 */
import { describe, expect, it } from "vitest"
import { addSlides, everythingIn, issueOf, qualityRunOf } from "../testing/exampleRecords.ts"
import { nextState, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"
import { LocalQualityCheckPersistence, type QualityStateChange } from "./LocalQualityCheckPersistence.ts"
import { SqliteQualityCenterPersistence } from "./SqliteQualityCenterPersistence.ts"

type Storage = ReturnType<typeof temporaryStorage>

/** A project whose check has just ended, with its three pages. */
const checkedProject = async (storage: Storage) => {
  // The project goes from checking to ready for review, because a run is accepted only with a
  // project in that second state. The run has no issues here, and its list is empty rather than
  // absent.
  const previousProject = await storage.addProject({ status: "QUALITY_CHECKING", pageCount: 3 })
  const project = nextState(previousProject, { status: "READY_FOR_REVIEW" })
  const slides = addSlides(storage.database, project)
  const qualityRun = qualityRunOf(project)
  const change: QualityStateChange = {
    previousProject,
    project,
    events: [statusEvent(project)],
    qualityRun,
    qualityIssues: [],
  }
  return { project, slides, qualityRun, change, store: new LocalQualityCheckPersistence(storage.database) }
}

describe("the result of a quality check", () => {
  it("comes back with its issues, the errors first and within them those of the deck", async () => {
    using storage = temporaryStorage()
    const { project, slides, change, store } = await checkedProject(storage)
    // The counts have to agree with the issues below: three errors and one warning. The fifth
    // issue, an info, is in neither count.
    const qualityRun = qualityRunOf(project, { status: "FAILED", errorCount: 3, warningCount: 1 })
    // Listed in the order expected from `load`: by severity, then the issue without a slide, then
    // by page.
    const issues = [
      issueOf(qualityRun, { severity: "error" }),
      issueOf(qualityRun, { severity: "error", ...slides[0] }),
      issueOf(qualityRun, { severity: "error", ...slides[2], scope: "text" }),
      issueOf(qualityRun, { severity: "warning", ...slides[1] }),
      issueOf(qualityRun, { severity: "info", ...slides[2] }),
    ]
    // Saved in reverse, so the order can't come from the order of insertion.
    await store.saveState({ ...change, slideQualityStatus: "FAILED", qualityRun, qualityIssues: issues.toReversed() })
    const center = new SqliteQualityCenterPersistence(storage.database)
    expect(await center.load(project.id)).toEqual({ project, run: qualityRun, issues })
    expect(await center.load("another")).toBeUndefined()
    // `DISTINCT` leaves a single row only if all three slides got the same status and time.
    const marked = storage.database.prepare("SELECT DISTINCT quality_status, updated_at FROM slides").all()
    expect(marked).toEqual([{ quality_status: "FAILED", updated_at: project.updatedAt }])
  })

  type Checked = Awaited<ReturnType<typeof checkedProject>>
  // Pairs the expected message with a function that returns the fields to spoil. It is a function
  // because the records it needs, such as the run and the slides, are made anew for each test.
  const wrongResults: ReadonlyArray<readonly [string, (checked: Checked) => Partial<QualityStateChange>]> = [
    ["Quality check state requires at least one ProjectEvent", () => ({ events: [] })],
    [
      "Quality check event belongs to another Project or Session",
      ({ project }) => ({ events: [statusEvent(project, { sessionId: "another" })] }),
    ],
    ["Quality Run and issues must be persisted together", () => ({ qualityRun: undefined })],
    ["Quality Run and issues must be persisted together", () => ({ qualityIssues: undefined })],
    [
      "Quality Run does not match the persisted Project revision",
      ({ project }) => ({ qualityRun: qualityRunOf(project, { projectRevision: 0 }) }),
    ],
    [
      "Quality Run requires a reviewable Project",
      ({ project }) => ({ project: { ...project, status: "QUALITY_CHECKING" } }),
    ],
    [
      "Quality issue belongs to another Run or Project",
      ({ project }) => ({ qualityIssues: [issueOf(qualityRunOf(project), { severity: "info" })] }),
    ],
    ["Quality Run counts do not match its issues", ({ qualityRun }) => ({ qualityIssues: [issueOf(qualityRun)] })],
    [
      "Slide quality update requires the complete project roster",
      ({ project }) => ({ project: { ...project, pageCount: 4 }, slideQualityStatus: "PASSED" }),
    ],
    [
      "Quality issue does not match its persisted Slide location",
      ({ qualityRun, slides }) => ({
        slideQualityStatus: "PASSED",
        qualityIssues: [issueOf(qualityRun, { severity: "info", ...slides[0], pageKey: "P02" })],
      }),
    ],
  ]
  // Most of these fail before anything is written. The last two fail during the write: three
  // slides are marked where the project counts four, and an issue names page key P02 for the first
  // slide. By then the slides have been marked, so these two show that the marks are rolled back.
  it.each(wrongResults)("is refused with %j, and nothing of it stays", async (failure, spoil) => {
    using storage = temporaryStorage()
    const checked = await checkedProject(storage)
    // Taken after the setup, so that only what `saveState` does can make a difference.
    const before = everythingIn(storage)
    await expect(checked.store.saveState({ ...checked.change, ...spoil(checked) })).rejects.toThrow(failure)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("starts from the list of generated slides", async () => {
    using storage = temporaryStorage()
    const { project, slides, store } = await checkedProject(storage)
    expect((await store.listSlides(project.id)).map(({ id }) => id)).toEqual(slides.map(({ slideId }) => slideId))
    // One slide that isn't generated makes the whole list fail; it isn't skipped.
    storage.database.exec("UPDATE slides SET status = 'PENDING' WHERE page_index = 2")
    await expect(store.listSlides(project.id)).rejects.toThrow("GENERATED")
  })
})
