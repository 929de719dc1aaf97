import { exampleBinding, exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { someId, someTime } from "@vantelo/contracts/testing/samples"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { describe, expect, it } from "vitest"
import { SqliteProjectEventRepository } from "./SqliteProjectEventRepository.ts"
import { PROJECT_COLUMNS, SqliteProjectRepository } from "./SqliteProjectRepository.ts"
import { statusEvent, temporaryStorage } from "./testing/temporaryStorage.ts"

const failedProject: ProjectSnapshot = {
  ...exampleProject,
  status: "FAILED",
  statusRevision: 7,
  sessionId: "ses_1",
  pageCount: 12,
  modelProvider: "local",
  modelId: "small",
  template: exampleBinding,
  latestExportId: someId,
  failure: {
    failedState: "EXPORTING",
    task: "export-pptx",
    command: "fixed-runtime",
    exitCode: null,
    message: "No room left",
    recoveryState: "EXPORTING",
    occurredAt: someTime,
  },
  archivedAt: someTime,
  deletedAt: someTime,
}

describe("the projects table", () => {
  it.each([exampleProject, failedProject])("gives a project back as it was saved", async (project) => {
    using storage = temporaryStorage()
    const projects = new SqliteProjectRepository(storage.database)
    await projects.save({ ...project, name: "An older name", createdAt: "2020-01-01T00:00:00Z" })
    await projects.save(project)
    expect(await projects.findById(project.id)).toStrictEqual(project)
    expect(await projects.findById("another")).toBeUndefined()
  })

  it("has no column that a save would leave as it was", () => {
    using storage = temporaryStorage()
    const columns = storage.database.prepare("SELECT name FROM pragma_table_info('projects')").all()
    expect(columns.map(({ name }) => name).toSorted()).toEqual(PROJECT_COLUMNS.toSorted())
  })

  it("lists the latest change first and leaves deleted projects out", async () => {
    using storage = temporaryStorage()
    const projects = new SqliteProjectRepository(storage.database)
    const [early, late] = ["2026-03-01T09:00:00Z", "2026-03-02T09:00:00Z"]
    await projects.save({ ...exampleProject, id: "b", updatedAt: early })
    await projects.save({ ...exampleProject, id: "a", updatedAt: early })
    await projects.save({ ...exampleProject, id: "c", updatedAt: late })
    await projects.save({ ...exampleProject, id: "d", updatedAt: late, deletedAt: late })
    expect((await projects.list()).map(({ id }) => id)).toEqual(["c", "a", "b"])
  })

  it("refuses an invalid project before anything is written", async () => {
    using storage = temporaryStorage()
    const projects = new SqliteProjectRepository(storage.database)
    await expect(projects.save({ ...exampleProject, status: "FAILED" })).rejects.toThrow("require failure details")
    expect(await projects.list()).toEqual([])
  })
})

it("the history takes each event once, of known projects only", async () => {
  using storage = temporaryStorage()
  const events = new SqliteProjectEventRepository(storage.database)
  const event = statusEvent(exampleProject, { payload: {} })
  await expect(events.append(event)).rejects.toThrow("FOREIGN KEY")
  await new SqliteProjectRepository(storage.database).save(exampleProject)
  await events.append(event)
  await expect(events.append(event)).rejects.toThrow("UNIQUE")
  expect(storage.database.prepare("SELECT * FROM project_events").all()).toEqual([
    {
      id: event.id,
      project_id: exampleProject.id,
      session_id: null,
      event_type: "project.status.changed",
      stage: "CREATED",
      status: "completed",
      payload_json: "{}",
      created_at: exampleProject.updatedAt,
    },
  ])
})
