/*
 * Tests the export store and the history reader on a database and project folders in temporary
 * storage. The usual path is that `exportingProject` adds a project, `completion` stages a deck
 * and a report and builds the matching change, and `saveState` publishes them, after which rows
 * and directories are inspected. Publishing moves the files from `.workflow-staging` to `exports`
 * and `validation`, while a refused save has to leave them staged. Other tests cover a process
 * killed midway, the choice of the next number, and exports tied to a calibration snapshot.
 */
import { spawn } from "node:child_process"
import { randomUUID } from "node:crypto"
import { once } from "node:events"
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import type { ExportVersion } from "@vantelo/contracts/export"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { someDigest, someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { openProductDatabase } from "../openProductDatabase.ts"
import { openNodeDatabase } from "../openNodeDatabase.ts"
import { projectSnapshotText } from "../projectSnapshotFile.ts"
import { runTable } from "../quality/qualityTables.ts"
import { everythingIn, qualityRunOf, stageExport } from "../testing/exampleRecords.ts"
import { nextState, projectFileText, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"
import type { CalibrationExportSnapshot } from "./calibrationLinks.ts"
import { LocalExportPersistence, type ExportStateChange } from "./LocalExportPersistence.ts"
import { SqliteExportHistoryPersistence } from "./SqliteExportHistoryPersistence.ts"

type Storage = ReturnType<typeof temporaryStorage>

/**
 * The store shares the database connection of the storage, so rows that a test changes directly
 * are what the store sees next.
 */
const exportingProject = async (storage: Storage) => {
  const project = await storage.addProject({ status: "EXPORTING" })
  return { project, store: new LocalExportPersistence(storage.database) }
}

/** The end of an export: a staged version, and the project that it completes. */
const completion = (previousProject: ProjectSnapshot, version: number) => {
  // Staging comes first because the next state needs the id of the new version: `saveState`
  // refuses a version whose id is not the project's `latestExportId`. The number is the caller's
  // choice and is not asked of `nextVersion`.
  const { exportVersion, stagedArtifact } = stageExport(previousProject, version)
  const project = nextState(previousProject, { status: "COMPLETED", latestExportId: exportVersion.id })
  return { previousProject, project, events: [statusEvent(project)], exportVersion, stagedArtifact }
}

/**
 * Sorted, since the order of a directory listing is not guaranteed. A directory that does not
 * exist throws instead of counting as empty.
 */
const filesIn = (project: ProjectSnapshot, directory: string) =>
  readdirSync(join(project.projectPath, directory)).sort()

describe("an export", () => {
  it("becomes the next version of its project, under the number's names", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    expect(await store.nextVersion(project.id)).toBe(1)
    const first = completion(project, 1)
    await store.saveState(first)
    expect(await store.nextVersion(project.id)).toBe(2)
    // Starts from `first.project`, because the stored revision has moved on and a change based on
    // `project` would be out of date. The jump to 999 shows that the next number follows the
    // highest one and fills no gaps: 1 and 999 give 1000, not 2. It is also the last number that
    // fits the three digits of names like v001.
    const second = completion(first.project, 999)
    await store.saveState(second)
    expect(await store.nextVersion(project.id)).toBe(1000)
    expect(filesIn(project, "exports")).toEqual(["v001.pptx", "v999.pptx"])
    expect(filesIn(project, "validation")).toEqual(["v001.report.json", "v999.report.json"])
    // An empty staging directory shows that the files were moved and not copied.
    expect(filesIn(project, ".workflow-staging")).toEqual([])
    const history = new SqliteExportHistoryPersistence(storage.database)
    expect(await history.listVersions(project.id)).toEqual([second.exportVersion, first.exportVersion])
    expect(await history.findProject(project.id)).toEqual(second.project)
  })

  it("never touches the files of a version that is stored already", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    const first = completion(project, 1)
    await store.saveState(first)
    const again = completion(first.project, 1)
    // The staged deck gets other content, so overwriting the published v001.pptx would show in the
    // comparison. The text has to pass the size check on staged files, or the save would end
    // before it reaches the unique constraint on the rows.
    writeFileSync(join(project.projectPath, again.stagedArtifact.pptxPath), "other!")
    const before = everythingIn(storage)
    await expect(store.saveState(again)).rejects.toThrow(
      "UNIQUE constraint failed: exports.project_id, exports.version",
    )
    expect(everythingIn(storage)).toEqual(before)
  })

  type Completion = ReturnType<typeof completion>
  // Moves a file or directory next to the project folder and leaves a link in its old place.
  // Reading through the old path still gives the right content, so only a check for links or real
  // paths can tell the difference.
  const outside = (project: ProjectSnapshot, path: string) => {
    const moved = `${project.projectPath}-outside`
    renameSync(join(project.projectPath, path), moved)
    symlinkSync(moved, join(project.projectPath, path))
  }
  const unbounded = "Export Version requires bounded staged artifacts"
  const mismatch = "Staged export artifacts do not match the version record"
  // Each entry holds the expected message, the reason for the title and a function that spoils the
  // change. That function either returns fields to replace or alters files and returns nothing,
  // and spreading undefined adds no fields. In the last entry `void` drops the path that a
  // recursive `mkdirSync` returns. That entry puts a directory where the report should go, so
  // publishing fails halfway and the deck has to go back to staging.
  const refusals: ReadonlyArray<
    readonly [failure: string, why: string, spoil: (change: Completion) => Partial<ExportStateChange> | void]
  > = [
    ["Export events belong to another Project or Session", "it has no event", () => ({ events: [] })],
    [
      "Export Version is not the Project latest export",
      "the project names another",
      ({ project }) => ({ project: { ...project, latestExportId: "another" } }),
    ],
    [unbounded, "nothing is staged", () => ({ stagedArtifact: undefined })],
    [
      unbounded,
      "the deck lies elsewhere",
      ({ stagedArtifact }) => ({ stagedArtifact: { ...stagedArtifact, pptxPath: "../deck.pptx" } }),
    ],
    [
      mismatch,
      "the deck has another size",
      ({ project, stagedArtifact }) => writeFileSync(join(project.projectPath, stagedArtifact.pptxPath), "half"),
    ],
    [mismatch, "the deck is a link", ({ project, stagedArtifact }) => outside(project, stagedArtifact.pptxPath)],
    [mismatch, "the report is a link", ({ project, stagedArtifact }) => outside(project, stagedArtifact.reportPath)],
    [mismatch, "the staging directory is a link", ({ project }) => outside(project, ".workflow-staging")],
    [
      "Export artifacts escape the project directories",
      "the exports lie behind a link",
      ({ project }) => outside(project, "exports"),
    ],
    [
      "EISDIR",
      "its report cannot be moved after the deck was",
      ({ project }) =>
        void mkdirSync(join(project.projectPath, "validation/v001.report.json/full"), { recursive: true }),
    ],
  ]
  it.each(refusals)("is refused with %j when %s, and its files stay staged", async (failure, _, spoil) => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    const change = completion(project, 1)
    // Spoiling comes after staging, as several entries need the staged files, and before the
    // snapshot `before`, so that the damage itself counts as the state to be kept.
    const spoilt = { ...change, ...spoil(change) }
    const before = everythingIn(storage)
    await expect(store.saveState(spoilt)).rejects.toThrow(failure)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("that is given up leaves no staged files", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    const { exportVersion, stagedArtifact } = completion(project, 1)
    // This project has the right folder but another id. The ids are compared before the folder is
    // touched, so the call cannot remove files on the strength of the path alone.
    const other = { ...project, id: "another" }
    await expect(store.discardStagedArtifacts(other, exportVersion, stagedArtifact)).rejects.toThrow(
      "Export artifact belongs to another project",
    )
    await store.discardStagedArtifacts(project, exportVersion, stagedArtifact)
    expect(filesIn(project, ".workflow-staging")).toEqual([])
  })

  it("is found again by what was checked", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    const change = completion(project, 1)
    await store.saveState(change)
    expect(await store.findSucceededBySourceDigest(project.id, someDigest)).toEqual(change.exportVersion)
    // A well-formed digest that no export has gives undefined, whereas a malformed one is an
    // error. Capitals count as malformed because the pattern accepts lowercase hex digits only.
    expect(await store.findSucceededBySourceDigest(project.id, "0".repeat(64))).toBeUndefined()
    const capitals = store.findSucceededBySourceDigest(project.id, someDigest.toUpperCase())
    await expect(capitals).rejects.toThrow("Export source digest is invalid")

    expect(await store.loadLatestQuality(project.id)).toBeUndefined()
    const run = qualityRunOf(project)
    runTable.insert(storage.database, run)
    const latest = { id: run.id, sourceDigest: run.sourceDigest, status: "PASSED" }
    expect(await store.loadLatestQuality(project.id)).toEqual(latest)
    // A later run that failed and has no source digest. The result must be undefined: the older
    // run that passed may not stand in for the latest one.
    const { reportPath: _, sourceDigest: __, ...unread } = qualityRunOf(project, { status: "FAILED", errorCount: 1 })
    runTable.insert(storage.database, { ...unread, createdAt: "2026-03-02T09:00:00Z" })
    expect(await store.loadLatestQuality(project.id)).toBeUndefined()
  })
})

it("an export whose process dies before the commit can be made again under its number", async () => {
  using storage = temporaryStorage()
  const { project, store } = await exportingProject(storage)
  const script = fileURLToPath(new URL("../testing/dyingExport.ts", import.meta.url))
  // The other process shares no memory with this one, so it gets the database path and the change
  // as text. `completion` has staged the files on disk by the time it starts.
  const parameters = [script, storage.databasePath, JSON.stringify(completion(project, 1))]
  // The "exit" event carries the exit code and the signal, and the code is skipped as it is null
  // for a killed process. Listening begins in the same step as the start, so the event cannot be
  // missed.
  const [, signal] = await once(spawn(process.execPath, parameters, { stdio: "inherit" }), "exit")
  expect(signal).toBe("SIGKILL")
  // SIGKILL leaves a process no chance to clean up, so the deck lies in its final place although
  // no export row was committed.
  expect(filesIn(project, "exports")).toEqual(["v001.pptx"])
  // After the database has been opened anew, the project's file must again show the state before
  // the export, in line with the row that was never updated.
  openProductDatabase(storage.databasePath).close()
  expect(projectFileText(project)).toBe(projectSnapshotText(project))
  // No row took the number, so it is 1 again, and asking for it also clears the abandoned deck out
  // of the way. A fresh `completion` can then be saved under the same name.
  expect(await store.nextVersion(project.id)).toBe(1)
  expect(filesIn(project, "exports")).toEqual([])
  await store.saveState(completion(project, 1))
  expect(filesIn(project, "exports")).toEqual(["v001.pptx"])
}, 60_000)

describe("the number of the next export", () => {
  // Puts a file straight into its final place without a row in the database, as an interrupted
  // export would.
  const publish = ({ projectPath }: ProjectSnapshot, path: string) => writeFileSync(join(projectPath, path), "orphan")

  // A crash can leave both files or just one of them, and each leftover alone has to be enough to
  // trigger the clearing.
  it.each([
    ["exports/v001.pptx", "validation/v001.report.json"],
    ["exports/v001.pptx"],
    ["validation/v001.report.json"],
  ])("clears its places of what a crash has left: %s %s", async (...paths) => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    for (const path of paths) publish(project, path)
    expect(await store.nextVersion(project.id)).toBe(1)
    // Orphans are moved aside, not deleted. Files moved by one call share one random id, so a deck
    // and its report stay recognisable as a pair: export-v001-<id>.pptx and
    // export-v001-<id>.report.json.
    const orphans = filesIn(project, ".workflow-staging/export-orphans")
    expect(orphans).toHaveLength(paths.length)
    const names = orphans.map((name) => /^export-v001-([0-9a-f-]{36})\.(?:pptx|report\.json)$/.exec(name)?.[1])
    expect(new Set(names).size).toBe(1)
    expect([...filesIn(project, "exports"), ...filesIn(project, "validation")]).toEqual([])
  })

  it("waits for an export that another process is just publishing", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    const other = openNodeDatabase(storage.databasePath)
    // The second connection holds the write lock while the deck is in place and its row is not,
    // which is the middle of publishing. `nextVersion` has to get that lock before it may judge
    // what is an orphan.
    other.exec("BEGIN IMMEDIATE")
    publish(project, "exports/v001.pptx")
    // Gives up waiting after 50 milliseconds, so the wait shows as an error instead of holding up
    // the test.
    storage.database.exec("PRAGMA busy_timeout=50")
    await expect(store.nextVersion(project.id)).rejects.toThrow("database is locked")
    expect(filesIn(project, "exports")).toEqual(["v001.pptx"])
    other.close()
  })

  it("is refused when a directory leads out of the project or the stored number is none", async () => {
    using storage = temporaryStorage()
    const { project, store } = await exportingProject(storage)
    publish(project, "exports/v001.pptx")
    const outside = join(storage.path, "outside")
    mkdirSync(outside)
    // `force` allows for a directory that does not exist yet, such as `export-orphans`. When the
    // path is already a link, removing it leaves the target alone.
    const replaceByLink = (directory: string) => {
      rmSync(join(project.projectPath, directory), { recursive: true, force: true })
      symlinkSync(outside, join(project.projectPath, directory))
    }
    replaceByLink(".workflow-staging")
    await expect(store.nextVersion(project.id)).rejects.toThrow(
      "Export .workflow-staging directory escapes the Project",
    )
    rmSync(join(project.projectPath, ".workflow-staging"))
    mkdirSync(join(project.projectPath, ".workflow-staging"))
    replaceByLink(".workflow-staging/export-orphans")
    await expect(store.nextVersion(project.id)).rejects.toThrow("Export orphan directory escapes staging")
    // From here on the links add up, so each message also shows the order of the checks:
    // `validation` is reported while the orphan directory is still a link, and `exports` while
    // `validation` is.
    replaceByLink("validation")
    await expect(store.nextVersion(project.id)).rejects.toThrow("Export validation directory escapes the Project")
    replaceByLink("exports")
    await expect(store.nextVersion(project.id)).rejects.toThrow("Export exports directory escapes the Project")
    // Nothing may have been written through the links. If the directory itself were gone, the
    // expression would be false, which does not equal an empty list.
    expect(existsSync(outside) && readdirSync(outside)).toEqual([])
    await expect(store.nextVersion(" ")).rejects.toThrow("Project ID is required")
    await expect(store.nextVersion("another")).rejects.toThrow("Export Project was not found")
    // The version is 2 to the power of 53, one more than the largest safe integer, where adding 1
    // to a JavaScript number gives the same number again. `exports` is still a link at this point,
    // yet the number is what gets reported, because it is read before the directories are looked
    // at.
    storage.database
      .prepare("INSERT INTO exports VALUES ('x', ?, 9007199254740992, '', NULL, '', 1, 1, '', '[]', '', '', '')")
      .run(project.id)
    await expect(store.nextVersion(project.id)).rejects.toThrow("Stored Export Version is invalid")
  })
})

describe("the export of a calibrated deck", () => {
  /** A project with a calibration version that is checked and confirmed. */
  const calibratedProject = async (storage: Storage) => {
    const { project, store } = await exportingProject(storage)
    const run = qualityRunOf(project)
    runTable.insert(storage.database, run)
    const snapshot: CalibrationExportSnapshot = {
      calibrationVersionId: randomUUID(),
      evidenceId: randomUUID(),
      qualityRunId: run.id,
      confirmationId: randomUUID(),
    }
    const { calibrationVersionId, evidenceId, confirmationId } = snapshot
    // Writes one question mark per value, so three values give "?, ?, ?". No columns are named, so
    // the values must match the table's columns in number and order.
    const insert = (table: string, ...values: Array<string | number | null>) =>
      storage.database.prepare(`INSERT INTO ${table} VALUES (${values.map(() => "?").join(", ")})`).run(...values)
    // The order follows the references: the evidence names the calibration version and the run,
    // and the confirmation names the version and the evidence. Together they form the chain that
    // the store looks for before it links an export.
    insert("calibration_versions", calibrationVersionId, project.id, 1, "BASELINE", null, null, someDigest, 1, someTime)
    const checked = [evidenceId, project.id, calibrationVersionId, run.id, "{}", "FINAL_QUALITY", "PASSED", 0, 0, 1]
    insert("check_evidence", ...checked, someTime)
    insert("delivery_confirmations", confirmationId, project.id, calibrationVersionId, evidenceId, 1, someTime)
    return { project, store, snapshot }
  }

  const complete = async (
    store: LocalExportPersistence,
    project: ProjectSnapshot,
    version: number,
    calibrationSnapshot: CalibrationExportSnapshot,
  ) => {
    // Returns the change as well, since callers need the id of the version and the project state
    // from which a further export starts.
    const change = completion(project, version)
    await store.saveState({ ...change, calibrationSnapshot })
    return change
  }

  it("is linked to what was checked and confirmed, once", async () => {
    using storage = temporaryStorage()
    const { project, store, snapshot } = await calibratedProject(storage)
    expect(await store.findSucceededByCalibrationSnapshot(project.id, snapshot)).toBeUndefined()
    const first = await complete(store, project, 1, snapshot)
    expect(await store.findSucceededByCalibrationSnapshot(project.id, snapshot)).toEqual<ExportVersion>(
      first.exportVersion,
    )
    const history = new SqliteExportHistoryPersistence(storage.database)
    const link = { exportId: first.exportVersion.id, ...snapshot }
    expect(await history.listSnapshotLinks(project.id)).toEqual([link])
    // Number 2 is free and the change starts from the current state, so the snapshot is the only
    // thing used twice. The promise is kept unawaited to let the next line expect its rejection.
    const second = complete(store, first.project, 2, snapshot)
    await expect(second).rejects.toThrow("Current Calibration Export Snapshot already exists")
    expect(filesIn(project, "exports")).toEqual(["v001.pptx"])
    // The listing takes only links whose `legacy_snapshot` is 0, so this one drops out although
    // its export still exists.
    storage.database.exec("UPDATE export_calibration_links SET legacy_snapshot = 1")
    expect(await history.listSnapshotLinks(project.id)).toEqual([])
  })

  // Each statement breaks one condition of the query that looks for current evidence. One is
  // enough, as the joined row then no longer exists.
  it.each([
    "UPDATE calibration_versions SET is_current = 0",
    "UPDATE check_evidence SET current = 0",
    "UPDATE check_evidence SET category = 'LOCAL'",
    "UPDATE quality_runs SET status = 'FAILED'",
    "UPDATE delivery_confirmations SET current = 0",
  ])("is refused after %s", async (change) => {
    using storage = temporaryStorage()
    const { project, store, snapshot } = await calibratedProject(storage)
    storage.database.exec(change)
    await expect(complete(store, project, 1, snapshot)).rejects.toThrow("Calibration Export Snapshot evidence is stale")
    expect(filesIn(project, "exports")).toEqual([])
    // The evidence is checked before any file is moved, so the deck and the report are both still
    // in staging.
    expect(filesIn(project, ".workflow-staging")).toHaveLength(2)
  })

  // Each id breaks the pattern in one place: the third group must begin with 1 to 5, which 0 and 6
  // miss, and the fourth with 8, 9, a or b, which c misses.
  it.each([
    "00000000-0000-0000-8000-000000000000",
    "00000000-0000-6000-8000-000000000000",
    "00000000-0000-4000-c000-000000000000",
  ])("is refused for the id %s", async (evidenceId) => {
    using storage = temporaryStorage()
    const { project, store, snapshot } = await calibratedProject(storage)
    const invalid = "Calibration Export Snapshot identity is invalid"
    await expect(complete(store, project, 1, { ...snapshot, evidenceId })).rejects.toThrow(invalid)
    // The lookup refuses a malformed id too, instead of answering that no such export exists.
    const found = store.findSucceededByCalibrationSnapshot(project.id, { ...snapshot, evidenceId })
    await expect(found).rejects.toThrow(invalid)
  })
})
