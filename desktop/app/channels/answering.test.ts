/*
 * Sends requests through `answering` and checks both the envelope that a page gets and whether the
 * failure is reported. The tests go from a single channel with a mocked act, through the codes
 * that failures are given, to the handlers of a whole area.
 */
import { VANTELO_PROJECT_IPC as channels } from "@vantelo/contracts/projectChannels"
import { nativeFillChannels } from "@vantelo/contracts/nativeFill"
import { standardWorkflowChannels } from "@vantelo/contracts/standardWorkflow"
import { expect, it, vi } from "vitest"
import type { HostWindow } from "../../host/Host.ts"
import { ProjectOperationConflictError } from "../../lifecycle/workflow/ProjectWork.ts"
import { VanteloProjectNotFoundError } from "../../lifecycle/project/ProjectErrors.ts"
import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import { createVanteloStandardWorkflowIpcHandlers } from "../workspaces/createVanteloStandardWorkflowIpcHandlers.ts"
import { PlanBlocked } from "../../workflows/PlanBlocked.ts"
import { UnfitDeck } from "../../workflows/UnfitDeck.ts"
import { answering, projectFailureCode } from "./answering.ts"

/**
 * `answering` only hands the window on to the act, so an empty object will do.
 */
const window = {} as HostWindow
/**
 * The schema trims the id, so the act receives `a`.
 */
const asked = { schemaVersion: 1, projectId: " a " }

it("a page gets checked data, and a code where something is wrong", async () => {
  const report = vi.fn()
  const act = vi.fn()
  const answer = answering(report)(channels.delete, "deleteProject", act)
  // `path` is not part of the channel's schema, so parsing the answer drops it before a page could
  // see it.
  act.mockResolvedValueOnce({ deleted: true, path: "/secret" })
  expect(await answer(asked, window)).toEqual({ schemaVersion: 1, ok: true, data: { deleted: true } })
  expect(act).toHaveBeenLastCalledWith({ projectId: "a" }, window)

  // In turn: no version, an id that is blank once trimmed, and no object at all.
  for (const request of [{ projectId: "a" }, { ...asked, projectId: " " }, null]) {
    expect(await answer(request, window)).toMatchObject({ error: { code: "INVALID_REQUEST" } })
  }
  act.mockRejectedValueOnce(new VanteloProjectNotFoundError())
  expect(await answer(asked, window)).toMatchObject({ error: { code: "PROJECT_NOT_FOUND" } })
  // A bad request returns before the act runs, and a missing project is among the codes that go
  // unreported.
  expect(report).not.toHaveBeenCalled()

  // Data that breaks the schema throws inside the same `try` as the act. It has no code of its
  // own, so it is reported and gets the last code of the channel.
  act.mockResolvedValueOnce({ deleted: "yes" })
  expect(await answer(asked, window)).toMatchObject({ error: { code: "PROJECT_QUERY_FAILED" } })
  const cause = new Error("The file is locked")
  act.mockRejectedValueOnce(cause)
  expect(await answer(asked, window)).toEqual({ schemaVersion: 1, ok: false, error: { code: "PROJECT_QUERY_FAILED" } })
  expect(report.mock.calls.map(([operation]) => operation)).toEqual(["deleteProject", "deleteProject"])
  expect(report).toHaveBeenLastCalledWith("deleteProject", cause)
})

// The two adapter errors differ in their code: `RUNTIME_NOT_FOUND` counts as a missing runtime,
// while `QUALITY_CHECK_FAILED` doesn't and falls through to `isDiskFull`. The last case has only
// words to go by and stays without a code.
it.each([
  [new StaleRevision(), "STALE_REVISION"],
  [new PlanBlocked(), "PLAN_BLOCKED"],
  [new UnfitDeck("DECK_TOO_LONG", "it has 501 slides"), "DECK_TOO_LONG"],
  [new DazUrezidAdapterError("RUNTIME_NOT_FOUND", "It is gone"), "RUNTIME_UNAVAILABLE"],
  [new DazUrezidAdapterError("QUALITY_CHECK_FAILED", "No space left on device"), "DISK_FULL"],
  [new Error("The plan is stale"), undefined],
])("%s is told by its name and not by its words", (failure, code) => {
  expect(projectFailureCode(failure)).toBe(code)
})

it("a code that a channel doesn't know becomes its own, and is reported", async () => {
  const report = vi.fn()
  const stale = () => Promise.reject(new StaleRevision())
  const answer = answering(report)(nativeFillChannels.nativeFillSaveAs, "saveNativeFillAs", stale)
  // `STALE_REVISION` is normally unreported, but this channel's response schema refuses it. The
  // page gets the channel's last code instead, and the cause is reported because the page can't
  // learn it.
  expect(await answer(asked, window)).toMatchObject({ error: { code: "WORKSPACE_COMMAND_FAILED" } })
  expect(report).toHaveBeenCalledOnce()
})

it("a busy project is told as such", async () => {
  const report = vi.fn()
  const analyzeStandardSources = () => Promise.reject(new ProjectOperationConflictError())
  // The workflow has one method and the choice of files comes back empty. An import that went on
  // regardless would call a method that isn't there and answer with an error.
  const answers = createVanteloStandardWorkflowIpcHandlers({ analyzeStandardSources } as never, async () => [], report)
  const onRevision = { ...asked, projectRevision: 3 }
  expect(await answers.standardAnalyze(onRevision, window)).toMatchObject({ error: { code: "PROJECT_BUSY" } })
  // Who cancels the choice of files changes nothing.
  expect(await answers.standardImport(onRevision, window)).toMatchObject({ data: { result: { importedCount: 0 } } })
  expect(report).not.toHaveBeenCalled()
  // Every channel of the table needs a handler under the same key; further handlers would pass.
  expect(Object.keys(answers)).toEqual(expect.arrayContaining(Object.keys(standardWorkflowChannels)))
})
