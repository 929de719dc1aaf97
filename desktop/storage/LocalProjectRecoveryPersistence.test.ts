import { randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { rename, rm, symlink, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { ProjectFailure, ProjectSnapshot } from "@vantelo/contracts/project"
import { someDigest, someId, someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { LocalProjectRecoveryPersistence } from "./LocalProjectRecoveryPersistence.ts"
import { pageFile } from "./pageFiles.ts"
import { projectSnapshotText } from "./projectSnapshotFile.ts"
import type { ProjectStateChange } from "./ProjectStateChange.ts"
import { findProject } from "./SqliteProjectRepository.ts"
import { nextState, projectFileText, statusEvent, temporaryStorage } from "./testing/temporaryStorage.ts"

type Storage = ReturnType<typeof temporaryStorage>

const failure = (recoveryState: ProjectFailure["recoveryState"]): ProjectFailure => ({
  failedState: "EXPORTING",
  task: "export-pptx",
  command: "fixed-runtime",
  exitCode: 1,
  message: "No room left",
  recoveryState,
  occurredAt: someTime,
})

const addPages = async ({ database }: Storage, project: ProjectSnapshot, indexes: readonly number[]) => {
  const insert = database.prepare(
    `INSERT INTO slides (id, project_id, page_key, page_index, page_type, status, svg_source_path, is_locked,
       has_unsaved_changes, created_at, updated_at)
     VALUES (?, ?, ?, ?, 'content', 'GENERATED', ?, 0, 0, '', '')`,
  )
  for (const index of indexes) {
    const path = pageFile(index, "content", project.pageCount)
    insert.run(randomUUID(), project.id, `P${index}`, index, path)
    await writeFile(join(project.projectPath, path), "<svg/>")
  }
}

const addExport = async ({ database }: Storage, { id, projectPath }: ProjectSnapshot) => {
  database
    .prepare("INSERT INTO exports VALUES (?, ?, 1, ?, NULL, ?, 3, 4, 'SUCCEEDED', '[]', ?, '6.4.0', '')")
    .run(someId, id, "exports/v001.pptx", "validation/v001.report.json", someDigest)
  await writeFile(join(projectPath, "exports/v001.pptx"), "deck")
  await writeFile(join(projectPath, "validation/v001.report.json"), "{}")
}

const addReport = ({ projectPath }: ProjectSnapshot) =>
  writeFile(join(projectPath, "validation/svg_quality_report.json"), "{}")

/** A project whose three pages, quality report and export are all in place. */
const completedProject = async (storage: Storage) => {
  const project = await storage.addProject({ status: "COMPLETED", pageCount: 3, latestExportId: someId })
  await addPages(storage, project, [1, 2, 3])
  await addReport(project)
  await addExport(storage, project)
  return project
}

describe("a project's checkpoint", () => {
  it("is whole when every file that the state needs lies in its place", async () => {
    using storage = temporaryStorage()
    const persistence = new LocalProjectRecoveryPersistence(storage.database)
    await persistence.validateCheckpoint(await completedProject(storage))
  })

  const damages: ReadonlyArray<readonly [string, (storage: Storage, project: ProjectSnapshot) => unknown, string]> = [
    [
      "project.json is newer",
      (storage, project) => storage.files.writeProjectSnapshot({ ...project, updatedAt: "2026-03-01T09:00:01Z" }),
      "Project snapshot differs between SQLite and project.json",
    ],
    [
      "project.json is a link that leads out of the folder",
      (_, { projectPath }) => linkOutside(projectPath, "project.json"),
      "Project snapshot escapes the project root",
    ],
    [
      "a page is a link that leads out of the folder",
      (_, { projectPath }) => linkOutside(projectPath, "svg_output/02_content.svg"),
      "Recovery artifact escapes svg_output or is not a file",
    ],
    [
      "the exports lie behind a link",
      (_, { projectPath }) => linkOutside(projectPath, "exports"),
      "Recovery artifact escapes exports or is not a file",
    ],
    ["a page is missing", (_, { projectPath }) => rm(join(projectPath, "svg_output/03_content.svg")), "ENOENT"],
    [
      "the quality report is missing",
      (_, { projectPath }) => rm(join(projectPath, "validation/svg_quality_report.json")),
      "ENOENT",
    ],
    [
      "a page has another number",
      ({ database }) => database.exec("UPDATE slides SET page_index = 4 WHERE page_index = 3"),
      "Recovery Slide roster is not consecutive or has an invalid path",
    ],
    [
      "a page has another path",
      ({ database }) => database.exec("UPDATE slides SET svg_source_path = '../x.svg' WHERE page_index = 3"),
      "Recovery Slide roster is not consecutive or has an invalid path",
    ],
    [
      "a page has no row",
      ({ database }) => database.exec("DELETE FROM slides WHERE page_index = 3"),
      "Recovery checkpoint requires a complete Slide roster",
    ],
    ["there is a page too many", (storage, project) => addPages(storage, project, [4]), "Slide roster exceeds"],
    [
      "the export belongs to another project",
      async (storage) => {
        const { id } = await storage.addProject()
        storage.database.prepare("UPDATE exports SET project_id = ?").run(id)
      },
      "Latest Export Version is missing or mismatched",
    ],
    [
      "the export has no report",
      ({ database }) => database.exec("UPDATE exports SET report_path = NULL"),
      "Latest Export Version paths are invalid",
    ],
    [
      "the export's path is absolute",
      ({ database }) => database.exec("UPDATE exports SET pptx_path = '/etc/hostname'"),
      "Recovery artifact path must be relative",
    ],
    [
      "the export's path leaves its directory",
      ({ database }) => database.exec("UPDATE exports SET pptx_path = 'exports/../project.json'"),
      "Recovery artifact escapes exports or is not a file",
    ],
  ]
  it.each(damages)("is refused when %s", async (_, damage, message) => {
    using storage = temporaryStorage()
    const project = await completedProject(storage)
    await damage(storage, project)
    const persistence = new LocalProjectRecoveryPersistence(storage.database)
    await expect(persistence.validateCheckpoint(project)).rejects.toThrow(message)
  })

  const complete = "Recovery checkpoint requires a complete Slide roster"
  const states: ReadonlyArray<readonly [Partial<ProjectSnapshot>, readonly number[], string | undefined]> = [
    [{ status: "GENERATING", pageCount: 10 }, [1, 2, 3, 4, 5], undefined],
    [{ status: "GENERATING", pageCount: 10 }, [1, 2, 4], "not consecutive"],
    [{ status: "GENERATING", pageCount: 100 }, [1, 2], undefined],
    [{ status: "QUALITY_CHECKING", pageCount: 2 }, [1, 2], complete],
    [{ status: "QUALITY_CHECKING", pageCount: 1, workflowType: "beautify-pptx" }, [1], undefined],
    [{ status: "READY_FOR_REVIEW", pageCount: 3 }, [1, 2, 3], "ENOENT"],
    [{ status: "FAILED", failure: failure("QUALITY_CHECKING"), pageCount: 3 }, [1, 2, 3], undefined],
    [{ status: "FAILED", failure: failure("QUALITY_CHECKING"), pageCount: 3 }, [1, 2], complete],
    [{ status: "FAILED", failure: failure("EXPORTING"), pageCount: 3 }, [1, 2, 3], "ENOENT"],
    [{ status: "FAILED", failure: failure("READY_FOR_REVIEW"), pageCount: 3 }, [1], undefined],
  ]
  it.each(states)("with %o and the pages %o, but no quality report: %s", async (fields, pages, message) => {
    using storage = temporaryStorage()
    const project = await storage.addProject(fields)
    await addPages(storage, project, pages)
    const validation = new LocalProjectRecoveryPersistence(storage.database).validateCheckpoint(project)
    await (message ? expect(validation).rejects.toThrow(message) : validation)
  })
})

/** Moves something out of the project and leaves a link to it. */
const linkOutside = async (projectPath: string, name: string) => {
  const outside = `${projectPath}-${name.replace("/", "-")}`
  await rename(join(projectPath, name), outside)
  await symlink(outside, join(projectPath, name))
}

it("page numbers are as wide as the page count, but at least two digits", () => {
  expect(pageFile(1, "cover", 12)).toBe("svg_output/01_cover.svg")
  expect(pageFile(7, "content", 120)).toBe("svg_output/007_content.svg")
})

describe("saving a project's state", () => {
  const change = (previousProject: ProjectSnapshot): ProjectStateChange => {
    const project = nextState(previousProject, { sessionId: "ses_2" })
    return { previousProject, project, events: [statusEvent(project)] }
  }

  it("writes it to both places", async () => {
    using storage = temporaryStorage()
    const persistence = new LocalProjectRecoveryPersistence(storage.database)
    const next = change(await storage.addProject())
    await persistence.saveState(next)
    expect(await persistence.load(next.project.id)).toEqual(next.project)
    expect(projectFileText(next.project)).toBe(projectSnapshotText(next.project))
    await expect(persistence.saveState(next)).rejects.toThrow("Project changed during recovery")
    await expect(persistence.load(" ")).rejects.toThrow("Project ID is required")
  })

  const wrongChanges: ReadonlyArray<readonly [string, (next: ProjectStateChange) => Partial<ProjectStateChange>]> = [
    ["Recovery changed the Project identity", ({ project }) => ({ project: { ...project, id: "another" } })],
    ["Recovery changed the Project identity", ({ project }) => ({ project: { ...project, projectPath: "/tmp" } })],
    ["Recovery events belong to another Project", () => ({ events: [] })],
    [
      "Recovery events belong to another Project",
      ({ project }) => ({ events: [statusEvent(project), statusEvent(project, { projectId: "another" })] }),
    ],
    [
      "Recovery events do not use the active Session",
      ({ project }) => ({ events: [statusEvent(project, { sessionId: "ses_1" })] }),
    ],
    [
      "UNIQUE",
      ({ project }) => {
        const event = statusEvent(project)
        return { events: [event, event] }
      },
    ],
  ]
  it.each(wrongChanges)("fails with %j and changes nothing", async (message, spoil) => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    const next = change(previous)
    const persistence = new LocalProjectRecoveryPersistence(storage.database)
    await expect(persistence.saveState({ ...next, ...spoil(next) })).rejects.toThrow(message)
    expect(findProject(storage.database, previous.id)).toEqual(previous)
    expect(projectFileText(previous)).toBe(projectSnapshotText(previous))
  })

  it("needs a real folder", async () => {
    using storage = temporaryStorage()
    const persistence = new LocalProjectRecoveryPersistence(storage.database)
    const project = await storage.addProject()
    const at = (projectPath: string) => persistence.saveState(change({ ...project, projectPath }))
    await expect(at("projects/x")).rejects.toThrow("Project path must be absolute")
    await expect(at(storage.databasePath)).rejects.toThrow("Project path must be a directory")
    expect(existsSync("projects/x")).toBe(false)
  })
})
