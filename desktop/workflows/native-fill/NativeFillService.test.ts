import { randomUUID } from "node:crypto"
import { join } from "node:path"
import type { NativeFillPlan, NativeFillWorkspace } from "@vantelo/contracts/nativeFill"
import { describe, expect, it } from "vitest"
import { ProjectWork, WorkStopped } from "../../lifecycle/workflow/ProjectWork.ts"
import { SqliteWorkflowPersistence } from "../../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { VanteloWorkflowExecutionError } from "../../lifecycle/workflow/VanteloWorkflowExecutionError.ts"
import { LocalNativeFillArtifactStore } from "../../storage/documents/LocalNativeFillArtifactStore.ts"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { LocalStandardSourcePersistence } from "../../storage/sources/LocalStandardSourcePersistence.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { checkNativeEditPlan } from "../native-edit/checkNativeEditPlan.ts"
import type { DazUrezidNativeFillAdapter } from "../native-edit/DazUrezidNativeFillAdapter.ts"
import { UnusableDeck } from "../native-edit/NativeEditAdapter.ts"
import { exampleLibrary, exampleValidation, plannedSlide, planOf } from "../testing/exampleFill.ts"
import { ProjectSources } from "../ProjectSources.ts"
import { NativeFillService } from "./NativeFillService.ts"
import { NativeFillSourceService } from "./NativeFillSourceService.ts"
import { NativeFillWorkflowRun } from "./NativeFillWorkflowRun.ts"

type Runtime = Pick<
  DazUrezidNativeFillAdapter,
  "analyzeNativeFill" | "checkNativeFillPlan" | "applyNativeFillPlan" | "validateNativeFill"
>

/** What goes wrong, if anything. */
interface Trouble {
  /** The application dies after so many things that it does. */
  readonly diesAfter?: number
  readonly runtime?: Partial<Runtime>
  /**
   * Takes the place of the agent's answer to map. It may throw, or stop the application before it
   * does.
   */
  readonly plan?: () => Promise<NativeFillPlan>
}

/** Counts what all of these do, and from some point on never answers again. */
const mortal = (limit: number) => {
  // One count for everything wrapped by the same call of mortal, so the limit falls anywhere in
  // the sequence across storage, runtime and agent. Calls that throw aren't counted.
  let done = 0
  const death = Promise.withResolvers<"dead">()
  // A promise that never settles leaves the caller hanging as a dead process would: no catch or
  // cleanup of the service runs, which a thrown error would set off.
  const stay = () => {
    death.resolve("dead")
    return new Promise(() => {})
  }
  const wrap = <Part extends object>(part: Part): Part =>
    new Proxy(part, {
      // Members are read from and applied to the target, not the proxy, because private fields of
      // a class can't be reached through a proxy.
      get: (target, name) => {
        const member: unknown = Reflect.get(target, name)
        if (typeof member !== "function") return member
        return async (...values: unknown[]) => {
          // Past the limit a call has no effect. This also holds back calls that would still come
          // from work running in parallel.
          if (done >= limit) return stay()
          const result: unknown = await Reflect.apply(member, target, values)
          // The call that reaches the limit has taken effect, but its answer is lost. With a limit
          // of 3, the third write is stored and the service never learns of it.
          return ++done >= limit ? stay() : result
        }
      },
    })
  return { wrap, death: death.promise }
}

const open = async () => {
  const storage = temporaryStorage()
  const files = temporaryFolder({
    "Our year.pptx": "deck",
    "Next.pptx": "deck",
    "Report.md": "# 31 ships",
    "More.txt": "a",
  })
  const { id } = await storage.addProject({ workflowType: "fill-native-pptx", status: "CREATED", name: "Harbour" })
  // Shared by the applications of one fixture, so its length tells how often the agent was asked
  // to plan across restarts.
  const plans: string[] = []

  /** One start of the application on the same data. */
  const application = ({ diesAfter = Infinity, runtime, plan }: Trouble = {}) => {
    const { wrap, death } = mortal(diesAfter)
    // The import below gets this unwrapped, and the service gets it wrapped. Imports therefore
    // don't use up the calls that an application may make before it dies.
    const sources = new LocalStandardSourcePersistence(storage.database)
    const persistence = new SqliteWorkflowPersistence(storage.database)
    // Differs from start to start, so that recovery can tell its own leases from those of an
    // application that is gone.
    const owner = randomUUID()
    const work = new ProjectWork()
    const dazUrezid = {
      analyzeNativeFill: async () => exampleLibrary,
      checkNativeFillPlan: async ({ plan: planned }: { readonly plan: NativeFillPlan }) =>
        checkNativeEditPlan(exampleLibrary, planned),
      applyNativeFillPlan: async () => ({ fileName: "Harbour.pptx" }),
      validateNativeFill: async () => exampleValidation("Harbour.pptx"),
      ...runtime,
    } as unknown as DazUrezidNativeFillAdapter
    const agent = {
      understand: async () => ({ summary: "", keyPoints: [], sources: [] }),
      map: async () => {
        // Noted before the plan is made, so a try that fails counts too.
        plans.push("asked")
        return plan ? plan() : planOf(plannedSlide({ replacements: [{ slotId: "title", text: "31 ships" }] }))
      },
    }
    const service = new NativeFillService({
      projects: wrap(new LocalProjectRecoveryPersistence(storage.database)),
      sources: wrap(sources),
      artifacts: wrap(new LocalNativeFillArtifactStore()),
      dazUrezid: wrap(dazUrezid),
      agent: wrap(agent),
      workflow: new NativeFillWorkflowRun({ persistence: wrap(persistence), owner, id: randomUUID }),
      work,
      eventId: randomUUID,
    })
    const intake = new ProjectSources({ persistence: sources, files: storage.files, work })
    const sourceService = new NativeFillSourceService(intake, dazUrezid)
    const signal = new AbortController().signal
    // Asked anew for each command, since moves of the project and changes of the plan raise the
    // revisions that a command must name. Without a stored plan the revision is 0.
    const seen = async () => {
      const { projectRevision, plan: stored } = await service.load(id)
      return { projectId: id, projectRevision, planRevision: stored?.revision ?? 0, signal }
    }
    const paths = (...names: readonly string[]) => names.map((name) => join(files.path, name))
    return {
      death,
      load: () => service.load(id),
      stop: () => work.stopAgent(id),
      pause: () => service.pause(id),
      start: async () => service.start(await seen()),
      confirm: async () => service.confirm(await seen()),
      // The expected revision is derived from the new plan: a plan with revision 2 claims to
      // replace revision 1.
      revise: async (next: NativeFillPlan) =>
        service.revisePlan({ ...(await seen()), expectedPlanRevision: next.revision - 1, plan: next }),
      takeDeck: async (name: string) =>
        sourceService.importDesignSource({ ...(await seen()), sourcePaths: paths(name) }),
      takeDocuments: async (...names: readonly string[]) =>
        sourceService.importContentMaterials({ ...(await seen()), sourcePaths: paths(...names) }),
      remove: async (sourceId: string) => sourceService.remove({ ...(await seen()), sourceId }),
      /** What the application does when it starts. */
      recover: async () => {
        // Leases of earlier owners are ended before the service looks at the project. The
        // unwrapped persistence is used, so this isn't counted either.
        await persistence.endLeasesOfOthers({ owner, now: new Date().toISOString() })
        await service.recover(id)
      },
    }
  }

  // The deck goes first, because documents are refused while there is no deck.
  const first = application()
  await first.takeDeck("Our year.pptx")
  await first.takeDocuments("Report.md")
  return {
    application,
    plans,
    /** As the list of projects tells it. */
    pageCount: () => findProject(storage.database, id)?.pageCount,
    [Symbol.dispose]: () => {
      storage[Symbol.dispose]()
      files[Symbol.dispose]()
    },
  }
}

type Application = ReturnType<Awaited<ReturnType<typeof open>>["application"]>

const successorOf = (plan: NativeFillPlan): NativeFillPlan => ({ ...plan, revision: plan.revision + 1 })

/** What its user does, from whatever the page offers. */
const finish = async (application: Application): Promise<NativeFillWorkspace> => {
  // Read once before anything is done, and used again at the end: a project that was at IMPORTING
  // is started here and then still has to be confirmed.
  const { projectStatus } = await application.load()
  if (projectStatus === "IMPORTING") await application.start()
  const { plan, check } = await application.load()
  // An application that died between saving a plan and saving its check leaves, say, plan 1 with
  // the check of plan 0. Confirming that would be stale, so the same content is handed in as plan
  // 2 to get a check.
  if (plan && plan.revision !== check?.planRevision) await application.revise(successorOf(plan))
  return projectStatus === "READY_FOR_REVIEW" ? application.load() : application.confirm()
}

describe("a deck with new content", () => {
  it("is planned, changed by its user, and written", async () => {
    using fill = await open()
    const application = fill.application()
    const planned = await application.start()
    // The four completed steps are reading the deck, understanding, mapping and checking.
    // Confirming, applying and validating bring it to seven.
    expect(planned).toMatchObject({
      projectStatus: "WAITING_FILL_PLAN_CONFIRMATION",
      activity: { state: "waiting-user", completed: 4, total: 7 },
      plan: { revision: 0 },
    })
    // Nine characters nine times make 81, more than the title holds without a warning.
    const long = { slotId: "title", text: "31 ships ".repeat(9) }
    const revised = { ...planOf(plannedSlide({ replacements: [long] })), revision: 1 }
    expect((await application.revise(revised)).activity.warningCount).toBe(1)
    // The refusal comes before the project or its run is touched, so the plan can be revised right
    // afterwards.
    await expect(application.confirm()).rejects.toThrow("Native fill warning requires acceptance: text_capacity")
    const slides = [...revised.slides, plannedSlide()]
    await application.revise({ ...revised, slides, revision: 2, acceptedWarningCodes: ["text_capacity"] })
    expect(await application.confirm()).toMatchObject({
      projectStatus: "READY_FOR_REVIEW",
      activity: { state: "completed", completed: 7, warningCount: 0 },
      validation: { artifact: { fileName: "Harbour.pptx" } },
    })
    // The page count comes from the confirmed plan, which has the revised slide and one more.
    expect(fill.pageCount()).toBe(2)
  })

  it("is finished wherever the application has died, and the agent plans no more often than it must", async () => {
    // Dies one call later in each round, on fresh data, until the whole way is done before the
    // limit is reached. New calls in the service are thus covered without a change here.
    for (let diesAfter = 1, end = ""; end !== "written"; diesAfter++) {
      using fill = await open()
      const first = fill.application({ diesAfter })
      const way = first
        .start()
        .then(({ plan }) => first.revise(successorOf(plan!)))
        .then(() => first.confirm())
      // A dead application's promise stays open for good, so the race needs its death as a second
      // way to end. A real error rejects the race and fails the test.
      end = await Promise.race([way.then(() => "written"), first.death])
      const second = fill.application()
      await second.recover()
      const { projectStatus, activity } = await second.load()
      expect(["running", "retry-wait"], `after ${diesAfter}, ${projectStatus}`).not.toContain(activity.state)
      expect(await finish(second), `after ${diesAfter}, ${projectStatus}`).toMatchObject({
        projectStatus: "READY_FOR_REVIEW",
        activity: { state: "completed" },
      })
      // Two are needed when the application dies after the agent has answered and before the plan
      // is stored. Once it is stored, a new try takes it over.
      expect(fill.plans.length).toBeLessThanOrEqual(2)
    }
  }, 120_000)

  it("comes back to its files when it can't be planned, says why, and is planned without what was wrong", async () => {
    using fill = await open()
    const unreadable = async () => {
      throw new VanteloWorkflowExecutionError("DOCUMENT_UNREADABLE", "Report.md")
    }
    const troubled = fill.application({ plan: unreadable })
    await expect(troubled.start()).rejects.toThrow("Report.md")
    const found = await troubled.load()
    expect(found).toMatchObject({
      projectStatus: "IMPORTING",
      activity: { state: "failed", stage: "mapping-content" },
      workflow: { failure: { code: "DOCUMENT_UNREADABLE", words: "Report.md" } },
    })
    // With the deck and the report already there, 499 more would make 501, one above the limit.
    const tooMany = Array.from({ length: 499 }, () => "More.txt")
    await expect(troubled.takeDocuments(...tooMany)).rejects.toThrow("at most 500 sources")
    await troubled.takeDocuments("More.txt")
    await troubled.remove(found.sources.find(({ name }) => name === "Report.md")!.id)
    // None of the refused 499 may have stayed behind, so the list holds the deck and the one
    // document taken afterwards.
    const planned = await fill.application().start()
    expect(planned.sources.map(({ name }) => name)).toEqual(["Our year.pptx", "More.txt"])
  })

  it("comes back to its files without a complaint when its user stops the planning", async () => {
    using fill = await open()
    const stopped = async () => {
      // The stop comes first and the error second, as when an agent breaks off because it was
      // stopped. The service must then report the stop and not this error.
      void application.stop()
      throw new Error("The agent was interrupted")
    }
    const application = fill.application({ plan: stopped })
    await expect(application.start()).rejects.toThrow(WorkStopped)
    const { projectStatus, workflow, activity } = await application.load()
    expect([projectStatus, workflow?.failure, activity.state]).toEqual(["IMPORTING", undefined, "cancelled"])
    expect((await fill.application().start()).plan).toBeDefined()
  })

  it("says that the application was closed when this ends the planning", async () => {
    using fill = await open()
    const closed = async () => {
      // Awaited, so that the run is already abandoned when the engine's error reaches the service.
      await application.pause()
      throw new Error("The engine has ended")
    }
    const application = fill.application({ plan: closed })
    await expect(application.start()).rejects.toThrow("The engine has ended")
    const next = fill.application()
    await next.recover()
    const { projectStatus, workflow } = await next.load()
    // The error alone would have been recorded as an ordinary failure of the fill. This code shows
    // that what pause noted wasn't overwritten.
    expect([projectStatus, workflow?.failure?.code]).toEqual(["IMPORTING", "WORKFLOW_RESUME_UNSUPPORTED"])
    expect((await next.start()).plan).toBeDefined()
  })

  it("comes back to its plan when it can't be written, which can be changed and written again", async () => {
    using fill = await open()
    // One validation error is enough to block the new deck.
    const blocked = { validateNativeFill: async () => exampleValidation("Harbour.pptx", 1) }
    const troubled = fill.application({ runtime: blocked })
    await troubled.start()
    await expect(troubled.confirm()).rejects.toThrow("Native fill output validation is blocked")
    const { plan, ...found } = await troubled.load()
    expect(found).toMatchObject({
      projectStatus: "WAITING_FILL_PLAN_CONFIRMATION",
      activity: { state: "failed", stage: "validating-output" },
    })
    // Plan 0 was confirmed before the writing failed. Leading the project back stores it as draft
    // 1, so the next revision must be 2.
    expect(plan).toMatchObject({ revision: 1, status: "draft" })
    const next = fill.application()
    const revised = await next.revise({ ...plan!, revision: 2, slides: [plannedSlide()] })
    expect(revised.activity.state).toBe("waiting-user")
    expect((await next.confirm()).projectStatus).toBe("READY_FOR_REVIEW")
  })

  it("is planned anew from another deck, and an unusable one is refused before it takes the place of the last", async () => {
    using fill = await open()
    const troubled = fill.application({
      runtime: {
        // Fails after the agent's plan is stored, so a plan for the first deck exists when the
        // deck is replaced.
        checkNativeFillPlan: async () => {
          throw new Error("Python is gone")
        },
      },
    })
    await expect(troubled.start()).rejects.toThrow("Python is gone")
    const refusing = fill.application({
      runtime: {
        analyzeNativeFill: async () => {
          // The import looks at the cause, not at the outer message, to tell an unusable deck from
          // a runtime that failed.
          throw new Error("failed", { cause: new UnusableDeck("the file is encrypted with a password") })
        },
      },
    })
    await expect(refusing.takeDeck("Next.pptx")).rejects.toMatchObject({ refusal: "DECK_LOCKED" })
    expect((await refusing.load()).sources.map(({ name }) => name)).toEqual(["Our year.pptx", "Report.md"])

    const application = fill.application()
    await application.takeDeck("Next.pptx")
    await application.start()
    // The second request shows that the plan for the former deck was dropped. Had it been taken
    // over, there would be one.
    expect(fill.plans).toHaveLength(2)
  })
})
