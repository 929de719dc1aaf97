/*
 * Sets up the beautify service for tests on real temporary storage, with the runtime and the
 * drawing agent replaced by small objects. The service reads the deck through a function that a
 * test can exchange, and each start of the agent notes the project's status at that moment.
 * Storage and project are made once; the services on top can be built again over the same data,
 * which imitates a restart. Whoever opens this must dispose of it, as that is what releases the
 * storage.
 */
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { vi } from "vitest"
import { createBeautify } from "../../../app/createBeautify.ts"
import { ProjectWork } from "../../../lifecycle/workflow/ProjectWork.ts"
import { LocalProjectRecoveryPersistence } from "../../../storage/LocalProjectRecoveryPersistence.ts"
import { findProject } from "../../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../../storage/testing/temporaryStorage.ts"
import { parseBeautifyContentLock } from "../parseBeautifyContentLock.ts"
import type { SeenProject } from "../../../lifecycle/project/requireSeenProject.ts"
import { exampleIdentity, exampleLibrary, exampleSlide } from "./exampleIntake.ts"

/**
 * Only the second slide of the example lock gets a diagram, so tests have one slide with and one
 * without.
 */
const diagram = { diagrams: [{ diagram_id: "diagram1", text_items: ["A", "B"] }] }

/**
 * The example goes through the real parser, so it has the same form as a lock read from a deck.
 * The canvas is handed to identity and library alike, to keep them in agreement.
 */
export const exampleLock = (canvas = { width: 1280, height: 720 }): BeautifyContentLock =>
  parseBeautifyContentLock({
    identity: exampleIdentity(2, {}, canvas),
    library: exampleLibrary([exampleSlide(1), exampleSlide(2, diagram)], canvas),
    sourceFileName: "Old.pptx",
    sourceDigest: someDigest,
  })

/** A beautify project with its services, a runtime that answers as the test wants, and an agent that only begins. */
export const openBeautify = async () => {
  const storage = temporaryStorage()
  const { id } = await storage.addProject({ workflowType: "beautify-pptx", status: "CREATED", pageCount: 0 })
  // The first set of services is spread into the result. A later set shares the storage and the
  // project's id but has its own runtime and its own list of starts, so an answer that a test
  // exchanged earlier doesn't carry over.
  return {
    ...startServices(storage, id),
    /** The application that comes after one that has died. */
    next: () => startServices(storage, id),
    [Symbol.dispose]: () => storage[Symbol.dispose](),
  }
}

const startServices = (storage: ReturnType<typeof temporaryStorage>, id: string) => {
  const { database, files } = storage
  // Reads the database on each call, so the status and revision are those of now. The project was
  // added before the services start, hence the assertion.
  const project = () => findProject(database, id)!
  // Call this just before the action under test: a value kept from earlier still names the older
  // revision.
  const seen = (): SeenProject => ({ projectId: id, projectRevision: project().statusRevision })
  // A test changes the runtime's answer by assigning another function to this object's read.
  const runtime = { read: async (): Promise<BeautifyContentLock> => exampleLock() }
  // Looks the function up at the time of the call. Passing runtime.read itself would tie the
  // services to the first one, and a later assignment would have no effect.
  const read = () => runtime.read()
  const projects = new LocalProjectRecoveryPersistence(database)
  const started: ProjectSnapshot["status"][] = []
  const available = { available: true } as const
  // Holds just the two fields given here, and the cast makes the type checker accept that.
  const workspace = {
    activity: { state: "ready", completedToolCalls: 0 },
    capabilities: { start: available, stop: { available: false, reason: "PROJECT_STATE_UNAVAILABLE" } },
  } as unknown as QuickGenerationWorkspace
  const generation = {
    load: async () => workspace,
    canDraw: async () => true,
    startBeautify: async () => {
      // The status is noted when drawing begins, so a test can tell whether the project had
      // already moved on by then.
      started.push(project().status)
      return workspace
    },
    stop: async () => workspace,
  }
  // Inspection and analysis share one reader and give the same lock. The validation is a bare
  // mock, which returns undefined until a test gives it an answer.
  const { service, recover } = createBeautify(database, {
    files,
    recovery: projects,
    generation,
    work: new ProjectWork(),
    dazUrezid: { inspectBeautifySource: read, analyzeBeautifySource: read, validateBeautifyOutput: vi.fn() },
  })
  const deck = (name = "Old.pptx") => {
    const path = join(storage.path, name)
    // The name is also the content, so decks with different names have different bytes and
    // digests.
    writeFileSync(path, name)
    return path
  }
  return { id, project, seen, runtime, projects, service, recover, started, deck }
}
