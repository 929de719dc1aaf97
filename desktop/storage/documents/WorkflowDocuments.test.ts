/*
 * Runs the stores of the native fill and beautify workflows against real project folders on disk.
 * One shared set of tests checks how a plan is written, confirmed and kept from being reached
 * through links; a table of successions covers the revision rules of both workflows; the rest
 * covers what a single store keeps beside its plan. Each test opens its own temporary storage with
 * `using`, so it is disposed of when the test ends. The constant fixtures are shared and are
 * varied by spreading, not in place.
 */
import { readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { BeautifyContentLock, BeautifyPlan, BeautifyValidation } from "@vantelo/contracts/beautify"
import type { NativeFillPlan, NativeFillSlideLibrary } from "@vantelo/contracts/nativeFill"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { temporaryStorage } from "../testing/temporaryStorage.ts"
import { LocalBeautifyArtifactStore } from "./LocalBeautifyArtifactStore.ts"
import { LocalNativeFillArtifactStore } from "./LocalNativeFillArtifactStore.ts"

const otherDigest = "f".repeat(64)

/**
 * Revision 0 and draft, because a first plan is accepted at revision 0 only. Tests derive later
 * plans from it by overriding fields.
 */
const fillPlan: NativeFillPlan = {
  schemaVersion: 1,
  revision: 0,
  status: "draft",
  acceptedWarningCodes: [],
  slides: [
    {
      sourceSlide: 1,
      purpose: "Open",
      layoutRationale: { pattern: "cover", whyFit: "It is one", risk: "" },
      replacements: [{ slotId: "title", text: "Results" }],
      tableEdits: [],
      chartEdits: [],
    },
  ],
}

/**
 * `contentDigest` and `pageCount` count as locked source facts: a later plan that changes either
 * is refused, while `density` may change with an advance to the next revision.
 */
const beautifyPlan: BeautifyPlan = {
  schemaVersion: 1,
  revision: 0,
  status: "draft",
  contentDigest: someDigest,
  pageCount: 1,
  canvas: { width: 1280, height: 720 },
  visualStyle: "Calm",
  density: "balanced",
  palette: { mode: "custom", colors: ["#102030"] },
  typography: { mode: "custom", bodySizePx: 18 },
  warnings: [],
  acceptedWarningCodes: [],
}

const lock: BeautifyContentLock = {
  schemaVersion: 1,
  sourceFileName: "Old.pptx",
  sourceDigest: someDigest,
  contentDigest: someDigest,
  canvas: { width: 1280, height: 720, aspect: 1.78 },
  slideCount: 1,
  slides: [{ slideNumber: 1, pageType: "cover", texts: [], tables: [], charts: [], diagrams: [], pictures: [] }],
  identity: { themeColors: [], observedColors: [], observedFonts: [], observedSizesPt: [] },
}

/**
 * Fits `beautifyPlan` in `planRevision` and `contentDigest`, the two fields whose mismatch is
 * tested, so it is accepted as soon as that plan is confirmed at revision 0.
 */
const validation: BeautifyValidation = {
  schemaVersion: 1,
  planRevision: 0,
  sourceDigest: someDigest,
  contentDigest: someDigest,
  outputDigest: otherDigest,
  outputFileName: "New.pptx",
  slideCount: 1,
  passed: true,
  summary: { ok: 1, warning: 0, error: 0 },
  findings: [],
}

const workflows = {
  "native fill": {
    workflowType: "fill-native-pptx",
    create: () => new LocalNativeFillArtifactStore(),
    first: fillPlan,
  },
  beautify: { workflowType: "beautify-pptx", create: () => new LocalBeautifyArtifactStore(), first: beautifyPlan },
} as const

type Workflow = keyof typeof workflows
type Change = Partial<Pick<NativeFillPlan, "revision" | "status">> & Partial<BeautifyPlan> & Partial<NativeFillPlan>

/**
 * Nothing is stored when this returns. `save` and `stored` work on the same store and project, and
 * a test can hand `save` another snapshot to try a project that doesn't fit.
 */
const storeWithPlan = async (storage: ReturnType<typeof temporaryStorage>, workflow: Workflow) => {
  const { workflowType, create, first } = workflows[workflow]
  const project = await storage.addProject({ workflowType })
  const store = create()
  /** Saves the first plan with these changes. */
  const save = (change: Change, expectedRevision?: number, saved: ProjectSnapshot = project) =>
    store.savePlan(saved, { ...first, ...change } as never, expectedRevision)
  // The native fill store loads its documents as one record with the plan in it; the beautify
  // store reads the plan alone.
  const stored = async () => ("load" in store ? (await store.load(project)).plan : store.loadPlan(project))
  return { project, first, save, stored }
}

describe.each(["native fill", "beautify"] as const)("the plan of a %s project", (workflow) => {
  it("is drafted, revised and confirmed as it stands", async () => {
    using storage = temporaryStorage()
    const { project, first, save, stored } = await storeWithPlan(storage, workflow)
    expect(await stored()).toBeUndefined()
    await save({})
    await save({})
    expect(await stored()).toEqual(first)
    // Called without waiting: each is compared with the one before, and a failure stops nobody.
    const results = await Promise.allSettled([
      save({ revision: 1 }, 0),
      save({ revision: 1, acceptedWarningCodes: ["a"] }, 0),
      save({ revision: 1, status: "confirmed" }, 1),
    ])
    // The first save takes the plan from revision 0 to 1, so the second, which still expects 0, is
    // stale. The third expects 1 and finds it; it keeps the revision and changes only the status,
    // which is how a draft is confirmed.
    expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"])
    expect(await stored()).toEqual({ ...first, revision: 1, status: "confirmed" })
    const files = readdirSync(join(project.projectPath, "analysis"))
    expect(files).toHaveLength(1)
    const text = readFileSync(join(project.projectPath, "analysis", String(files[0])), "utf8")
    expect(text).toBe(`${JSON.stringify(await stored(), null, 2)}\n`)
  })

  it("is neither written nor read through a link, or for a project that has none", async () => {
    using storage = temporaryStorage()
    const { project, save, stored } = await storeWithPlan(storage, workflow)
    const name = workflow === "beautify" ? "Beautify" : "Native fill"
    // Each entry spoils one thing: the workflow type, the absolute path, and the folder itself,
    // since the database path is absolute but leads to a file.
    const wrongProjects: Array<readonly [string, Partial<ProjectSnapshot>]> = [
      [`${name} artifact Project is invalid`, { workflowType: "generate-pptx" }],
      [`${name} artifact Project is invalid`, { projectPath: "projects/x" }],
      [`${name} Project root is invalid`, { projectPath: storage.databasePath }],
    ]
    for (const [failure, fields] of wrongProjects) {
      await expect(save({}, undefined, { ...project, ...fields })).rejects.toThrow(failure)
    }
    await save({})
    const analysis = join(project.projectPath, "analysis")
    const plan = join(analysis, String(readdirSync(analysis)[0]))
    // The plan stays valid behind the link, so the failure can only come from the link itself.
    renameSync(plan, join(storage.path, "outside.json"))
    symlinkSync(join(storage.path, "outside.json"), plan)
    await expect(stored()).rejects.toThrow(workflow === "beautify" ? "Beautify Plan is invalid" : "artifact is invalid")
    // Removes the link and not the plan it leads to. `analysis` is then empty, which lets the last
    // check show that nothing was written into the moved folder.
    rmSync(plan)
    renameSync(analysis, join(storage.path, "outside"))
    await expect(stored()).rejects.toThrow(`${name} artifact directory is invalid`)
    symlinkSync(join(storage.path, "outside"), analysis)
    await expect(save({})).rejects.toThrow(`${name} artifact directory is invalid`)
    expect(readdirSync(join(storage.path, "outside"))).toEqual([])
  })
})

const staleFill = "Native fill Plan revision is stale"
const staleBeautify = "Beautify Plan revision is stale"
const changedFacts = "Beautify Plan cannot change locked source facts"
const unchangedDraft = "Only an unchanged draft Beautify Plan can be confirmed without a revision advance"

/** What is stored, what is saved after it with which expectation, and the failure. */
const successions: ReadonlyArray<
  readonly [Workflow, Change | undefined, Change, number | undefined, string | undefined]
> = [
  ["native fill", undefined, { revision: 1 }, undefined, "Initial native fill Plan revision must be zero"],
  ["native fill", undefined, {}, 0, staleFill],
  ["native fill", {}, { acceptedWarningCodes: ["a"] }, undefined, staleFill],
  ["native fill", {}, { revision: 2 }, 1, staleFill],
  ["native fill", {}, { revision: 2 }, 0, "Native fill Plan revision must advance by one"],
  [
    "native fill",
    {},
    { status: "confirmed", acceptedWarningCodes: ["a"] },
    0,
    "Only an unchanged draft Plan can be confirmed without a revision advance",
  ],
  ["native fill", { status: "confirmed" }, { revision: 1 }, 0, undefined],
  ["native fill", {}, { revision: 1, status: "confirmed" }, 0, undefined],
  ["beautify", undefined, { revision: 1 }, undefined, "Initial Beautify Plan revision must be zero"],
  ["beautify", undefined, {}, 0, staleBeautify],
  ["beautify", {}, { density: "airy" }, undefined, staleBeautify],
  ["beautify", {}, { revision: 1, density: "airy" }, 0, undefined],
  ["beautify", {}, { revision: 1, pageCount: 2 }, 0, changedFacts],
  ["beautify", {}, { revision: 2 }, 0, "Beautify Plan revision must advance by one"],
  ["beautify", {}, { revision: 1, status: "confirmed" }, 0, "Beautify Plan revision must advance by one"],
  ["beautify", {}, { status: "confirmed", density: "airy" }, 0, unchangedDraft],
  ["beautify", { status: "confirmed" }, { revision: 1 }, 0, "Confirmed Beautify Plan cannot be changed"],
  ["beautify", { status: "confirmed" }, { contentDigest: otherDigest }, 0, changedFacts],
]
// The order of the checks matters in several rows. With revision 0 stored, a plan at revision 2 is
// stale when 1 is expected, but fails for skipping a revision when 0 is. A changed digest is
// reported as such even where the stored beautify plan is confirmed. The workflows also differ:
// native fill may advance and confirm in one save and may revise a confirmed plan, and beautify
// refuses both.
it.each(successions)(
  "a %s plan %o followed by %o, expecting revision %s: %s",
  async (workflow, before, next, expected, failure) => {
    using storage = temporaryStorage()
    const { save, stored } = await storeWithPlan(storage, workflow)
    // An empty change is truthy and stores the first plan as it is; only `undefined` leaves the
    // project without one.
    if (before) await save(before)
    // `undefined` where no plan was saved, so a refused first save must also leave no plan behind.
    const untouched = await stored()
    if (!failure) return save(next, expected)
    await expect(save(next, expected)).rejects.toThrow(failure)
    expect(await stored()).toEqual(untouched)
  },
)

it("native fill keeps what it found, checked and made beside the plan", async () => {
  using storage = temporaryStorage()
  const project = await storage.addProject({ workflowType: "fill-native-pptx" })
  const store = new LocalNativeFillArtifactStore()
  const findings = { summary: { ok: 1, warning: 0, error: 0 }, findings: [] }
  const artifact = { fileName: "New.pptx" }
  const artifacts = {
    library: {
      schemaVersion: 1,
      slideCount: 0,
      canvas: { width: 1280, height: 720 },
      slides: [],
    } satisfies NativeFillSlideLibrary,
    check: { schemaVersion: 1, planRevision: 0, ...findings } as const,
    artifact,
    validation: { schemaVersion: 1, artifact, readbackFileName: "New.pptx", ...findings } as const,
  }
  await store.saveLibrary(project, artifacts.library)
  await store.saveCheck(project, artifacts.check)
  await store.saveArtifact(project, artifact)
  await store.saveValidation(project, artifacts.validation)
  // No plan was saved here. `toEqual` ignores keys that are undefined, so the comparison holds
  // whether `load` leaves `plan` out or sets it to undefined.
  expect(await store.load(project)).toEqual(artifacts)
  await expect(store.saveArtifact(project, { fileName: "New.key" })).rejects.toThrow("fileName")
  expect(await store.load(project)).toEqual(artifacts)
})

describe("beautify", () => {
  it("locks the deck's content once", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject({ workflowType: "beautify-pptx" })
    const store = new LocalBeautifyArtifactStore()
    await store.saveLock(project, lock)
    // Accepted because both digests agree, but not stored: the lock read back below still names
    // `Old.pptx`.
    await store.saveLock(project, { ...lock, sourceFileName: "Same.pptx" })
    const other = { ...lock, contentDigest: otherDigest }
    await expect(store.saveLock(project, other)).rejects.toThrow("Beautify content lock cannot be rewritten")
    // Both digests differ now, and the changed source is reported ahead of the changed content.
    await expect(store.saveLock(project, { ...other, sourceDigest: otherDigest })).rejects.toThrow(
      "Beautify content lock source cannot change after analysis",
    )
    expect(await store.loadLock(project)).toEqual(lock)
    // A damaged lock must not pass for a missing one, or the next save would replace it. The parse
    // error shows that the stored file is read before anything is written.
    writeFileSync(join(project.projectPath, "analysis/beautify-content-lock.json"), "{")
    await expect(store.saveLock(project, lock)).rejects.toThrow(SyntaxError)
  })

  it("takes a validation of the confirmed plan only", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject({ workflowType: "beautify-pptx" })
    const store = new LocalBeautifyArtifactStore()
    const mismatch = "Beautify Validation does not match the confirmed Plan"
    // Refused at first for want of a plan, and below because the plan is still a draft.
    await expect(store.saveValidation(project, validation)).rejects.toThrow(mismatch)
    await store.savePlan(project, beautifyPlan)
    await expect(store.saveValidation(project, validation)).rejects.toThrow(mismatch)
    // Confirming keeps revision 0, the one that `validation` names.
    await store.savePlan(project, { ...beautifyPlan, status: "confirmed" }, 0)
    for (const fields of [{ planRevision: 1 }, { contentDigest: otherDigest }]) {
      await expect(store.saveValidation(project, { ...validation, ...fields })).rejects.toThrow(mismatch)
    }
    await store.saveValidation(project, validation)
    expect(await store.loadValidation(project)).toEqual(validation)
  })
})
