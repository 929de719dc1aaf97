/*
 * Runs the authoring adapter with stub sessions and a real ProjectWork, and checks prompt text,
 * progress reports and cancellation. `open` makes a temporary draft folder, stages as many pages
 * as asked, and returns the adapter with a clock that a test moves by hand. A test that needs
 * events or a stop replaces the prompt mock for one call.
 */
import { join } from "node:path"
import type { AgentSessionEvent } from "@vantelo/contracts/agentEvents"
import { expect, it, vi } from "vitest"
import type { PromptOptions } from "../../lifecycle/agent/TessaretSessionAdapter.ts"
import { ProjectWork, stopSignal } from "../../lifecycle/workflow/ProjectWork.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { stageTemplatePage } from "../pages/stagedPages.ts"
import type { AuthoringEvidence } from "../source/readTemplateSource.ts"
import { shippedPages } from "../testing/shippedTemplates.ts"
import { VanteloUserTemplateAuthoringAdapter } from "./VanteloUserTemplateAuthoringAdapter.ts"

/**
 * Only the canvas and the number of pages are filled in, hence the cast. The three empty pages
 * make the total of 3 that the expected prompts name.
 */
const evidence = { canvas: { width: 1280, height: 720 }, pages: [{}, {}, {}] } as unknown as AuthoringEvidence

const open = async (savedPages: number) => {
  const folder = temporaryFolder({ "one/analysis/.keep": "" })
  const draftPath = join(folder.path, "one")
  for (const [index, { content: svg }] of shippedPages("decks/roadshow").slice(0, savedPages).entries()) {
    // Draft, kind and total agree with the request below, while the session differs from the
    // stub's ses_1, so the pages count as those of an earlier turn.
    const roster = { draftId: "one", kind: "deck", totalPages: 3, sessionId: "ses_0" } as const
    // Numbers begin at 1: with savedPages 2, pages 1 and 2 are staged and the turn has to go on
    // with page 3.
    await stageTemplatePage(draftPath, roster, { pageNumber: index + 1, role: "content", svg })
  }
  const prompt = vi.fn(async (_id: string, _path: string, _text: string, _options?: PromptOptions) => {})
  const sessions = { create: async () => ({ id: "ses_1" }), prompt, release: vi.fn(async () => {}) }
  const onProgress = vi.fn(async () => {})
  const clock = { now: 0 }
  const work = new ProjectWork()
  // The clock is read through a function, so a later change of clock.now reaches the adapter.
  const adapter = new VanteloUserTemplateAuthoringAdapter(sessions, work, () => clock.now)
  const author = (fields: object = {}) =>
    adapter.author({
      draftId: "one",
      draftPath,
      kind: "deck",
      evidence,
      onProgress,
      repairFeedback: [],
      signal: new AbortController().signal,
      ...fields,
    })
  // Spreading the folder also copies its dispose method, without which `using` in the tests would
  // throw.
  return { ...folder, sessions, prompt, onProgress, clock, work, author }
}

it.each([
  ["begins with the first page", 0, [], "Draw 3 pages"],
  ["goes on where the last one was", 2, [], "Continue the roster with page 3"],
  ["only publishes what is complete", 3, [], "publish the roster directly"],
  ["saves pages again that have a fault", 3, ["02.svg: no title"], "Save again only those that repairFeedback names"],
])("a turn %s", async (_what, savedPages, repairFeedback, words) => {
  using turn = await open(savedPages)
  await turn.author({ repairFeedback })
  const [, , text, options] = turn.prompt.mock.lastCall!
  expect(text).toContain(words)
  expect(options?.allowedTools).toHaveLength(2)
  expect(turn.sessions.release).toHaveBeenCalledOnce()
})

it("each page is told at once, and all else from time to time", async () => {
  using turn = await open(0)
  const session = { eventId: "e", sessionId: "ses_1" }
  const saved = { type: "tool.completed", callId: "c", tool: "vantelo_save_user_template_page" } as const
  turn.prompt.mockImplementationOnce(async (_id, _path, _text, options) => {
    const tell = (event: AgentSessionEvent) => options?.onEvent?.(event)
    // Deltas come at 0 to 24 seconds. Those at 0, 10 and 20 are reported. The saved page follows
    // at 24, only 4 seconds after the last report, and still gets through.
    for (let second = 0; second < 25; second++) {
      turn.clock.now = second * 1000
      await tell({ type: "text.delta", text: "a", ...session })
    }
    await tell({ ...saved, ...session, progress: { completed: 1, total: 3 } })
  })
  await turn.author()
  const reports = turn.onProgress.mock.calls as unknown as [{ phase: string; completedPages?: number }][]
  // A report without a count gives the bare phase, so the 1 at the end marks the page.
  expect(reports.map(([{ phase, completedPages = "" }]) => `${phase}${completedPages}`)).toEqual([
    "CONNECTING_MODEL",
    ...["GENERATING_STRUCTURE", "GENERATING_STRUCTURE", "GENERATING_STRUCTURE", "GENERATING_STRUCTURE1"],
  ])
})

it("whoever stops a turn is heard by the prompt, and counts as at work until then", async () => {
  using turn = await open(0)
  const stopping = new AbortController()
  turn.prompt.mockImplementationOnce(async () => {
    const stopped = stopSignal()!
    // The listener has to be there before the abort below, or the promise would never settle.
    const end = new Promise((_, reject) => stopped.addEventListener("abort", () => reject(stopped.reason as Error)))
    expect(turn.work.isAgentAtWork()).toBe(true)
    stopping.abort()
    await end
  })
  await expect(turn.author({ signal: stopping.signal })).rejects.toMatchObject({ name: "AbortError" })
  expect(turn.work.isAgentAtWork()).toBe(false)
})
