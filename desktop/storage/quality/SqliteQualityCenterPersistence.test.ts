/*
 * Runs the quality persistence against a temporary SQLite database and real page files. Each test
 * builds its own project with `reviewedProject`, adds the issues it needs and sends a request that
 * fits, or one with a field changed so that it doesn't. Refusals to ignore a warning are judged by
 * their message and by comparing the whole storage before and after. The last test alters page
 * files and slide rows to reach the limits of what may be read.
 */
import { createHash, randomUUID } from "node:crypto"
import { renameSync, symlinkSync, truncateSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QualityCenterIssue, QualityRun } from "@vantelo/contracts/quality"
import { someId, someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { addSlides, everythingIn, issueOf, qualityRunOf } from "../testing/exampleRecords.ts"
import { temporaryStorage } from "../testing/temporaryStorage.ts"
import { issueTable, runTable } from "./qualityTables.ts"
import { SqliteQualityCenterPersistence } from "./SqliteQualityCenterPersistence.ts"

type Storage = ReturnType<typeof temporaryStorage>

/** A project under review with one run and the issues that the fields describe. */
const reviewedProject = async (
  storage: Storage,
  fields: Partial<ProjectSnapshot> = {},
  runFields: Partial<QualityRun> = {},
) => {
  const project = await storage.addProject({ status: "COMPLETED", statusRevision: 7, pageCount: 3, ...fields })
  const slides = addSlides(storage.database, project)
  const run = qualityRunOf(project, runFields)
  runTable.insert(storage.database, run)
  const addIssue = (issueFields: Partial<QualityCenterIssue>) => {
    const issue = issueOf(run, issueFields)
    issueTable.insert(storage.database, issue)
    return issue
  }
  const center = new SqliteQualityCenterPersistence(storage.database)
  const request = { projectId: project.id, projectRevision: 7, runId: run.id }
  // Builds a request that is accepted for an open warning. `requestFields` come last and so can
  // spoil one field at a time. Each call takes a new event id, so a second call can't fail for a
  // repeated one.
  const ignore = (issue: QualityCenterIssue, requestFields: object = {}) =>
    center.ignoreWarning({
      ...request,
      issueId: issue.id,
      expectedUpdatedAt: someTime,
      eventId: randomUUID(),
      at: "2026-03-02T09:00:00Z",
      ...requestFields,
    })
  return { project, slides, run, center, request, addIssue, ignore }
}

describe("a warning", () => {
  it("is ignored once, also after the export that followed the check", async () => {
    using storage = temporaryStorage()
    // The run is of revision 5, the project at 7 and COMPLETED. A run that didn't fail still
    // counts as current then, whereas `failed` below, also of revision 5, is refused.
    const { project, run, center, addIssue, ignore } = await reviewedProject(storage, {}, { projectRevision: 5 })
    const warning = addIssue({})
    await ignore(warning)
    const ignored = { ...warning, resolution: "IGNORED", updatedAt: "2026-03-02T09:00:00Z" }
    expect(await center.load(project.id)).toEqual({ project, run, issues: [ignored] })
    const event = storage.database.prepare("SELECT event_type, stage, payload_json FROM project_events").all()
    const payload_json = JSON.stringify({ qualityRunId: run.id, issueId: warning.id })
    expect(event).toEqual([{ event_type: "quality.warning.ignored", stage: "COMPLETED", payload_json }])
    // The first call has changed both the resolution and `updated_at`. The resolution is looked at
    // first, which decides the message.
    await expect(ignore(warning)).rejects.toThrow("Only an open warning in the current Quality Run can be ignored")
  })

  const failed: Partial<QualityRun> = { status: "FAILED", errorCount: 1, projectRevision: 5 }
  // Message, then the changed fields of request, run and issue. The rows follow the order of the
  // checks, so the last one has an open warning of the current run and fails for its time alone.
  const refusals: ReadonlyArray<readonly [string, object, Partial<QualityRun>, Partial<QualityCenterIssue>]> = [
    ["Quality warning Project revision is stale", { projectRevision: 6 }, {}, {}],
    ["Quality warning Project revision is stale", { projectId: "another" }, {}, {}],
    ["Quality warning does not belong to the current Run", { runId: someId }, {}, {}],
    ["Quality warning does not belong to the current Run", {}, failed, {}],
    ["Only an open warning in the current Quality Run can be ignored", { issueId: someId }, {}, {}],
    ["Only an open warning in the current Quality Run can be ignored", {}, {}, { severity: "error" }],
    ["Quality warning changed concurrently", { expectedUpdatedAt: "2026-03-01T09:00:01Z" }, {}, {}],
  ]
  it.each(refusals)("stays open with %j", async (failure, request, runFields, issueFields) => {
    using storage = temporaryStorage()
    const { addIssue, ignore } = await reviewedProject(storage, {}, runFields)
    const issue = addIssue(issueFields)
    // Taken after the issue is added, so the comparison shows that a refusal leaves neither a
    // changed issue nor an event behind.
    const before = everythingIn(storage)
    await expect(ignore(issue, request)).rejects.toThrow(failure)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("belongs to the latest run, and of two at one time to that with the greater id", async () => {
    using storage = temporaryStorage()
    // The ids differ in the first digit, 7 against 8, and are compared as text. The third run has
    // an earlier time, so it loses before ids are compared.
    const { project, center } = await reviewedProject(storage, {}, { id: "7fffffff-0000-4000-8000-000000000000" })
    const later = qualityRunOf(project, { id: "80000000-0000-4000-8000-000000000000" })
    runTable.insert(storage.database, later)
    runTable.insert(storage.database, qualityRunOf(project, { createdAt: "2025-01-01T09:00:00Z" }))
    expect((await center.load(project.id))?.run).toEqual(later)
    // The clock was set back before the next check.
    const next = qualityRunOf(project, { projectRevision: 9, createdAt: "2025-01-01T09:00:00Z" })
    runTable.insert(storage.database, next)
    expect((await center.load(project.id))?.run).toEqual(next)
  })
})

describe("the context for mending an issue", () => {
  it("holds the page as it is now", async () => {
    using storage = temporaryStorage()
    const { project, slides, run, center, request, addIssue } = await reviewedProject(storage)
    const issue = addIssue({ ...slides[1] })
    const svg = "<svg>2</svg>"
    const sourceDigest = createHash("sha256").update(svg).digest("hex")
    const contextOf = (issueId: string, fields = {}) => center.loadAiFixContext({ ...request, issueId, ...fields })
    expect(await contextOf(issue.id)).toEqual({ project, run, issue, sourceDigest, svg })
    const ofDeck = addIssue({})
    expect(await contextOf(ofDeck.id)).toEqual({ project, run, issue: ofDeck, sourceDigest: "", svg: "" })
    // Each request is wrong in one field only. All four are answered with undefined and not with
    // an error.
    for (const fields of [{ projectRevision: 6 }, { runId: someId }, { issueId: someId }, { projectId: "another" }]) {
      expect(await contextOf(issue.id, fields)).toBeUndefined()
    }
  })

  it("reads no page that is too large, lies elsewhere or isn't the checked one", async () => {
    using storage = temporaryStorage()
    const { project, slides, center, request, addIssue } = await reviewedProject(storage)
    const issueId = addIssue({ ...slides[0] }).id
    const page = join(project.projectPath, "svg_output", String(slides[0]?.file))
    // Truncating to a greater size fills the file up with zero bytes. Each is one character in
    // UTF-8, so the text is as long as the file: 10 × 2^20 = 10,485,760 is just accepted, one byte
    // more is refused.
    truncateSync(page, 10_485_760)
    expect((await center.loadAiFixContext({ ...request, issueId }))?.svg).toHaveLength(10_485_760)
    truncateSync(page, 10_485_761)
    const invalid = "Quality issue Slide source is invalid"
    await expect(center.loadAiFixContext({ ...request, issueId })).rejects.toThrow(invalid)
    // Back to a small size, so that the next refusal comes from where the file lies.
    truncateSync(page, 12)
    const svgOutput = join(project.projectPath, "svg_output")
    // The folder has to move before a link can take its name. The path then reads as before, but
    // leads out of the project.
    renameSync(svgOutput, join(storage.path, "outside"))
    symlinkSync(join(storage.path, "outside"), svgOutput)
    await expect(center.loadAiFixContext({ ...request, issueId })).rejects.toThrow(invalid)
    // The issue still says page 1 while the slide is now page 9. This is compared before the file
    // is opened, so the link that still stands doesn't decide the message.
    storage.database.exec("UPDATE slides SET page_index = 9 WHERE page_index = 1")
    const moved = center.loadAiFixContext({ ...request, issueId })
    await expect(moved).rejects.toThrow("Quality issue does not match its Slide source")
  })
})
