/*
 * Checks the project service against a real repository and real folders, from creation through
 * opening to deletion. Tests get a service from `open`, override the options they care about, and
 * read the effects back from the database, the project folder and the workspace state held in
 * memory. Declaring the result with `using` ties the temporary storage to the block of the test.
 * The template tests also share variables that are set anew before each run.
 */
import { existsSync, readdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { TemplateAsset } from "@vantelo/contracts/templateAsset"
import { beforeEach, describe, expect, it, vi } from "vitest"
import { SqliteProjectRepository } from "../../storage/SqliteProjectRepository.ts"
import { projectFileText, temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { type ProjectServiceOptions, VanteloDesktopProjectService } from "./VanteloDesktopProjectService.ts"

const version = "6.4.0"
const quick = { name: "Board meeting", workflowType: "quick-generate", language: "en" } as const

/** A service over real storage, with a workspace state that tests can look into. */
const open = (options: Partial<ProjectServiceOptions> = {}) => {
  const storage = temporaryStorage()
  const repository = new SqliteProjectRepository(storage.database)
  // The state sits inside an object so that the service and the test see the same one, also after
  // either has replaced it.
  const workspace: { state?: unknown } = {}
  const onWorkspaceStateError = vi.fn()
  let time = Date.parse("2026-03-01T09:00:00Z")
  const projects = new VanteloDesktopProjectService({
    repository,
    files: storage.files,
    projectsRoot: storage.projectsRoot,
    workspaceState: { read: () => workspace.state, write: (state) => (workspace.state = state) },
    dazUrezidVersion: version,
    onWorkspaceStateError,
    // Moves on by a second with each call, first to 09:00:01, so no two projects share a change
    // time and their order in lists is certain.
    now: () => new Date((time += 1000)).toISOString(),
    ...options,
  })
  const create = async (name: string) => (await projects.create({ ...quick, name })).project.id
  // Adds to the storage object itself instead of copying it, so that `using app` still finds its
  // way to dispose of it.
  return Object.assign(storage, { projects, repository, workspace, onWorkspaceStateError, create })
}

const notFound = "Project not found"

it("a new project is open, whole and empty", async () => {
  using app = open()
  const { project, workspace } = await app.projects.create({ ...quick, name: "  Board meeting " })
  expect([project.name, project.status, workspace]).toEqual(["Board meeting", "CREATED", "quick-generate"])
  expect(JSON.parse(projectFileText(project))).toEqual(project)
  expect(await app.projects.recent()).toEqual({ project, workspace })
  // Leaving only clears which project is active, after which there is nothing to come back to.
  app.projects.leaveWorkspace()
  expect(await app.projects.recent()).toBeNull()
})

it("a project whose row can't be written leaves no folder, and one whose folder is taken touches nothing", async () => {
  using app = open({ createId: () => "taken" })
  await app.projects.create(quick)
  // The folder is made outside the part of `create` that cleans up. Otherwise this failure would
  // remove the folder of the first project.
  await expect(app.projects.create(quick)).rejects.toThrow("EEXIST")
  expect(readdirSync(app.projectsRoot)).toEqual(["taken"])

  using other = open()
  // By the time the row is saved the folder exists, so the empty root below shows that it was
  // taken away again.
  vi.spyOn(other.repository, "save").mockRejectedValueOnce(new Error("The disk is full"))
  await expect(other.projects.create(quick)).rejects.toThrow("The disk is full")
  expect(readdirSync(other.projectsRoot)).toEqual([])
})

it("the projects that were open last come first, then those that changed last, five in all", async () => {
  using app = open()
  const ids: string[] = []
  for (const name of ["1", "2", "3", "4", "5", "6", "7"]) ids.push(await app.create(name))
  // Creating a project also opens it. Without this reset all seven would count as opened, and the
  // order of change alone would not be seen.
  app.workspace.state = undefined
  const names = async () => (await app.projects.listRecentProjects()).map(({ name }) => name).join("")
  expect(await names()).toBe("76543")
  await app.projects.open(ids[0]!)
  await app.projects.open(ids[1]!)
  // The two opened ones lead, the later first, and 7, 6 and 5 fill the remaining three of five
  // places.
  expect(await names()).toBe("21765")
  await app.projects.removeRecentProject(ids[0]!)
  // Removing a project that is no longer among the recent ones is no error and changes nothing
  // more.
  await app.projects.removeRecentProject(ids[0]!)
  expect(await names()).toBe("27654")
  await app.projects.open(ids[0]!)
  // Opening a removed project brings it back, and to the front.
  expect(await names()).toBe("12765")
})

it("a project opens also when its runs can't be read", async () => {
  // The rejection is turned into "no finished slides", so the property is missing from both
  // contexts compared below.
  using app = open({ hasFinishedSlides: () => Promise.reject(new Error("Damaged")) })
  const id = await app.create("Deck")
  expect(await app.projects.open(id)).toEqual(await app.projects.recent())
})

it("a project opens on its last page, and only on pages that it has", async () => {
  let hasFinishedSlides = false
  using app = open({ hasFinishedSlides: async () => hasFinishedSlides })
  const id = await app.create("Deck")
  // A negative answer leaves the property out; it is not there as `false`.
  expect(await app.projects.setWorkspace(id, "calibration")).not.toHaveProperty("hasFinishedSlides")
  hasFinishedSlides = true
  // `open` gets no page from its caller, so "calibration" can only come from the stored state.
  expect(await app.projects.open(id)).toMatchObject({ workspace: "calibration", hasFinishedSlides })
  await expect(app.projects.setWorkspace(id, "native-fill")).rejects.toThrow("Workspace is not available")
  // The refusal comes before anything is stored, so the earlier page survives it.
  expect((await app.projects.recent())?.workspace).toBe("calibration")
  // A stored page that a quick-generate project doesn't have. `recent` falls back to the default
  // page and also writes the correction, which fills `recentProjectIds` too.
  app.workspace.state = { schemaVersion: 1, activeProjectId: id, workspaces: { [id]: "beautify" } }
  expect((await app.projects.recent())?.workspace).toBe("quick-generate")
  expect(app.workspace.state).toMatchObject({ workspaces: { [id]: "quick-generate" }, recentProjectIds: [id] })
})

describe("a deleted project", () => {
  it("is at rest before it goes, and is missing everywhere afterwards", async () => {
    const stopWork = vi.fn<NonNullable<ProjectServiceOptions["stopWork"]>>()
    using app = open({ stopWork })
    const id = await app.create("Deck")
    // Stopping changes the project.
    stopWork.mockImplementation(async (project) => {
      await app.repository.save({ ...project, statusRevision: 7 })
    })
    await app.projects.deleteProject(id)
    const deleted = (await app.projects.get(id))!
    // Revision 7 shows that the project was read again after the work had stopped; marking the
    // earlier copy would have undone that save. Both times are equal because the clock is asked
    // once.
    expect([deleted.statusRevision, deleted.deletedAt]).toEqual([7, deleted.updatedAt])
    expect(JSON.parse(projectFileText(deleted))).toEqual(deleted)
    expect(await app.projects.list()).toEqual([])
    expect(app.workspace.state).toEqual({
      schemaVersion: 1,
      activeProjectId: null,
      workspaces: {},
      recentProjectIds: [],
    })
    // The row still exists, as `get` above shows, yet whatever needs a present project treats it
    // as missing.
    for (const ask of ["open", "removeRecentProject", "deleteProject"] as const) {
      await expect(app.projects[ask](id)).rejects.toThrow(notFound)
    }
  })

  it("stays if its folder can't be written to", async () => {
    using app = open()
    const id = await app.create("Deck")
    const before = await app.projects.get(id)
    rmSync(before!.projectPath, { recursive: true })
    // A plain file in place of the folder makes the snapshot fail while the path still exists.
    // That is the case in which the row is put back.
    writeFileSync(before!.projectPath, "something else")
    await expect(app.projects.deleteProject(id)).rejects.toThrow()
    expect(await app.projects.get(id)).toEqual(before)
  })

  it("goes also when somebody has removed its folder", async () => {
    using app = open()
    const id = await app.create("Deck")
    rmSync((await app.projects.get(id))!.projectPath, { recursive: true })
    await app.projects.deleteProject(id)
    // The failed snapshot is accepted here because the path is gone, and the folder isn't made
    // again.
    expect([await app.projects.list(), readdirSync(app.projectsRoot)]).toEqual([[], []])
  })
})

// The last column is how many errors are reported when the state is read once.
it.each([
  ["of an earlier build", { schemaVersion: 1, activeProjectId: null, workspaces: { a: "editor" } }, 0],
  ["of a later build", { schemaVersion: 2, activeProjectId: "a", workspaces: {} }, 1],
  ["that is damaged", "half a docu", 1],
])("a workspace state %s keeps nobody from the projects", async (_what, state, complaints) => {
  using app = open()
  app.workspace.state = state
  expect(await app.projects.recent()).toBeNull()
  expect(app.onWorkspaceStateError).toHaveBeenCalledTimes(complaints)
  const id = await app.create("Deck")
  // Creating a project replaces even an unreadable state with one of version 1.
  expect(app.workspace.state).toMatchObject({ schemaVersion: 1, activeProjectId: id })
  // An earlier state keeps its entries, and its page "editor" is carried over as "calibration".
  if (complaints === 0) expect(app.workspace.state).toMatchObject({ workspaces: { a: "calibration" } })
})

describe("a template", () => {
  const digest = "a".repeat(64)
  const common = { schemaVersion: 1, key: "deck", id: "plain", name: "Plain", kind: "deck", summary: "" } as const
  const lists = { keywords: [], pageTypes: [] }
  const system: TemplateAsset = {
    ...common,
    ...lists,
    canvasFormat: "ppt43",
    runtimeVersion: version,
    source: "system",
  }
  const times = { createdAt: "2026-03-01T09:00:00Z", updatedAt: "2026-03-01T09:00:00Z" }
  const user: TemplateAsset = { ...system, ...times, source: "user", status: "PUBLISHED", contentDigest: digest }
  // Names no source, which counts as a choice of a system template.
  const selection = { key: "deck", runtimeVersion: version }
  const chosen = { ...selection, source: "user", contentDigest: digest } as const

  let found: TemplateAsset | undefined
  let contentDigest: string | undefined
  let folder: ReturnType<typeof temporaryFolder>
  const templates = {
    // Both lookups read the shared variables when they are called, so a test can change the
    // template after it has opened the service.
    findTemplate: async () => found,
    resolveTemplateWorkspace: async () => ({ workspaceRoot: folder.path, contentDigest }),
  }
  const create = (app: ReturnType<typeof open>, template: typeof selection | typeof chosen) =>
    app.projects.create({ ...quick, template })

  beforeEach(() => {
    folder = temporaryFolder({ "templates/a/cover.svg": "<svg/>", "design_spec.md": "blue", "notes.txt": "mine" })
    ;[found, contentDigest] = [user, digest]
    // Vitest runs a function returned from `beforeEach` once the test is over.
    return () => folder[Symbol.dispose]()
  })

  it("is copied into the project, as far as projects need it", async () => {
    using app = open({ templates })
    const { project } = await create(app, chosen)
    const copy = join(project.projectPath, "templates/cache/selected-workspace")
    // `notes.txt` stays behind because it isn't among the names that get copied, and the missing
    // `images` and `icons` are no failure.
    expect(readdirSync(copy, { recursive: true }).toSorted()).toEqual([
      "design_spec.md",
      "templates",
      "templates/a",
      "templates/a/cover.svg",
    ])
    // Comes from the template; without one it would be "ppt169".
    expect(project.canvasFormat).toBe("ppt43")
    expect(project.template).toEqual({ ...chosen, id: "plain", name: "Plain", kind: "deck" })
    found = system
    expect((await create(app, selection)).project.template).toMatchObject({ source: "system" })
  })

  // Each row holds a title, the selection, a change made just before creation, and a part of the
  // expected message. The row with the link differs from the others: it fails only while files are
  // copied, when the project folder already exists and has to be removed.
  const spoiled: readonly (readonly [string, typeof selection | typeof chosen, () => void, string])[] = [
    ["of another runtime", { ...selection, runtimeVersion: "6.3.0" }, () => {}, "Selected template runtime"],
    ["that is gone", chosen, () => void (found = undefined), "Selected template is unavailable"],
    ["from elsewhere", selection, () => {}, "Selected template source is unavailable"],
    ["that has changed", chosen, () => void (found = { ...user, contentDigest: "b".repeat(64) }), "changed before"],
    ["that was withdrawn", chosen, () => void (found = { ...user, status: "NEEDS_UPDATE" }), "not available for new"],
    ["whose files have changed", chosen, () => void (contentDigest = "b".repeat(64)), "content is unavailable"],
    ["with a link in it", chosen, () => symlinkSync("/etc", join(folder.path, "templates/a/b")), "symbolic links"],
  ]

  it.each(spoiled)("%s makes no project", async (_what, template, change, complaint) => {
    using app = open({ templates })
    change()
    await expect(create(app, template)).rejects.toThrow(complaint)
    // The other rows fail before any folder is made, so the root itself may not be there to read.
    expect(existsSync(app.projectsRoot) ? readdirSync(app.projectsRoot) : []).toEqual([])
    expect(await app.projects.list()).toEqual([])
  })
})
