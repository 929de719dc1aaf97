/*
 * Takes a deck through its whole way as a template, in the running application with a scripted
 * model. The deck is picked and analyzed, its pages are redrawn, the application is killed midway
 * and started again, and the finished template is published and used for a new deck. The model
 * lives in the test and outlasts the restart, so its record of drawn pages shows what was done
 * before and after. The steps depend on each other and can't be reordered.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { type Answer, call } from "../engine/testing/answers.ts"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { PythonRunner } from "./runtime/skillPack/PythonRunner.ts"
import { pythonExecutable } from "./runtime/testing/pythonExecutable.ts"
import { shippedTemplate, skillRoot } from "./templates/testing/shippedTemplates.ts"
import { slidesOf, typePaths } from "./testing/deckSteps.ts"
import { hesitating } from "./testing/hesitating.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { temporaryFolder } from "./testing/temporaryFolder.ts"
import { until } from "./testing/until.ts"

/**
 * In milliseconds. The three waits of 60,000 below add up to 180,000, so each can fail with its
 * own message before the test as a whole runs out of time.
 */
const patience = 200_000

/** A deck of twelve slides. */
let source: ReturnType<typeof temporaryFolder>

beforeAll(async () => {
  source = temporaryFolder({ "exports/.keep": "" })
  cpSync(join(shippedTemplate("decks/board-review"), "templates"), join(source.path, "templates"), { recursive: true })
  // The preview of the copied template is itself a PowerPoint file, left in the exports folder.
  // Copied under another name, it serves as the user's deck.
  const runner = new PythonRunner({ pythonExecutable, skillRoot })
  await runner.previewTemplateWorkspace(source.path, { signal: AbortSignal.timeout(60_000) })
  mkdirSync(join(source.path, "decks"))
  cpSync(join(source.path, "exports/template-preview.pptx"), join(source.path, "decks/Quarter.pptx"))
})

afterAll(() => source[Symbol.dispose]())

/**
 * Bound to a page, because the restart brings a new one. The input is written into the expression
 * as JSON, which turns both an object and a bare id into a valid literal.
 */
const asking =
  (page: Page) =>
  async (call: string, input: object | string = {}) => {
    const answer = await page.evaluate<{ ok: boolean; data: any }>(`api.${call}(${JSON.stringify(input)})`)
    // An answer that isn't ok fails here, with the name of the call as message, so callers receive
    // only the data.
    expect(answer, call).toMatchObject({ ok: true })
    return answer.data
  }

/** The user chooses the deck in a dialog. */
const pickDeck = async (page: Page) => {
  // Listening starts before the picker is opened, or its window could appear unnoticed. The
  // picker's own promise is awaited last, since it settles only once the path has been entered.
  const opened = page.context().waitForEvent("page")
  const picking = page.evaluate<{ token: string }>(
    `api.openFilePicker({ extensions: ["pptx"], purpose: "template-source" })`,
  )
  await typePaths(await opened, join(source.path, "decks/Quarter.pptx"))
  return (await picking).token
}

const SAVE = "vantelo_save_user_template_page"

/** A model that forgets half of what a page's root must say, hears so, and mends it. */
const forgetful = (script: (conversation: Conversation) => Answer, forgotten: number) => {
  // Page numbers in the order in which saves were sent, failed tries included. The caller holds
  // the same array and sees it grow.
  const drawn: number[] = []
  return {
    drawn,
    script: (conversation: Conversation): Answer => {
      // The complaint about the missing attribute is hidden from the inner script. To it the page
      // seems unsaved, so it sends the same page once more.
      const results = conversation.results.filter(({ output }) => !output.includes("must declare"))
      const answer = script({ ...conversation, results })
      if (typeof answer !== "object" || !("name" in answer) || answer.name !== SAVE) return answer
      const page = JSON.parse(answer.input) as { readonly pageNumber: number; readonly svg: string }
      // Has to be computed before the push below, after which the page would count as drawn
      // already.
      const isFirstTry = page.pageNumber === forgotten && !drawn.includes(forgotten)
      drawn.push(page.pageNumber)
      // The pattern has no g flag, so only the first occurrence is removed.
      return isFirstTry ? call(SAVE, { ...page, svg: page.svg.replace(/ data-pptx-master="\w+"/, "") }) : answer
    },
  }
}

/** What the deck says, as its reader finds it. */
const wordsOf = (draft: string): readonly string[] =>
  JSON.parse(readFileSync(join(draft, "analysis/content-policy.json"), "utf8")).blocked

test(
  "a deck becomes a template, although the application dies after its third page, and the template a new deck",
  async () => {
    const { script: hesitant, silences } = hesitating(`${SAVE}4`)
    const { script, drawn } = forgetful(hesitant, 2)
    await using model = await ScriptedModel.open(script, { key: "secret" })
    await using first = new RunningVantelo({ model: model.baseURL })
    let page = await first.page()
    let ask = asking(page)
    // Reads `ask` anew with every call, so after the restart it talks to the second application
    // without being changed.
    const draftOf = async () => (await ask("vanteloTemplates.list")).drafts[0]
    const reaches = (status: string) =>
      until(
        async () => {
          // Gives back the draft and not just true, which lets the callers of `reaches` take
          // fields from the result.
          const draft = await draftOf()
          return draft?.status === status && draft
        },
        () => `No draft came to ${status}: ${first.log("main").slice(-3000)}`,
        60_000,
      )

    const token = await pickDeck(page)
    await ask("vanteloTemplates.createDraft", { pickedFileToken: token, sourceName: "Quarter.pptx" })
    const { id: draftId, recommendation } = await reaches("WAITING_BRIEF_CONFIRMATION")
    expect(recommendation).toMatchObject({ kind: "deck", slideCount: 12 })
    await ask("vanteloTemplates.confirmBrief", { draftId, kind: "deck" })
    // The model now holds back its answer for page 4, so the kill below strikes while the draft is
    // being generated.
    await silences[0]
    // Page 2 appears twice: once without its attribute and once mended.
    expect(drawn).toEqual([1, 2, 2, 3])
    const { pages } = await ask("vanteloTemplates.pictures", draftId)
    expect(pages.map(({ pageNumber }: { pageNumber: number }) => pageNumber)).toEqual([1, 2, 3])

    await using second = await first.killed()
    page = await second.page()
    ask = asking(page)
    // The draft outlived the process. It must come back as paused, with the stage that it was in,
    // and not as still running.
    expect(await draftOf()).toMatchObject({ status: "PAUSED", pausedFrom: "GENERATING", executionStatus: "IDLE" })
    await ask("vanteloTemplates.resume", draftId)
    const { warnings } = await reaches("WAITING_PUBLICATION")
    // Resuming adds 4 to 12 once each, so none of the first three pages is drawn again.
    expect(drawn).toEqual([1, 2, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12])

    const publication = { draftId, name: "Quarterly", saveWithWarnings: warnings.length > 0 }
    const { template } = await ask("vanteloTemplates.publish", publication)
    expect(template).toMatchObject({ name: "Quarterly", pageCount: 12, canvasFormat: "ppt169" })
    expect(template.preview.dataUrl).toMatch(/^data:image\/svg/)
    const library = join(second.userData, "templates/library", draftId)
    // The library holds the twelve pages and one more file. Two steps up from templates/library
    // and the id lies the templates folder, where the draft must be gone from drafts.
    expect([
      readdirSync(join(library, "templates")).length,
      existsSync(join(library, "../../drafts", draftId)),
    ]).toEqual([13, false])

    const texts = readdirSync(join(library, "templates")).map((name) =>
      readFileSync(join(library, "templates", name), "utf8"),
    )
    const words = wordsOf(library)
    // The first value makes sure that there are words to look for, since an empty list would pass
    // the second check unseen. The second lists the words of the source deck that still occur in
    // the template, and there may be none.
    expect([words.length > 50, words.filter((each) => texts.join("").includes(each))]).toEqual([true, []])

    const { key, runtimeVersion, contentDigest } = template
    const { project } = await ask("vanteloProjects.create", {
      name: "Ferries",
      workflowType: "quick-generate",
      language: "en",
      template: { source: "user", key, runtimeVersion, contentDigest },
    })
    // A project that was just created is at revision 0.
    const brief = { projectId: project.id, projectRevision: 0, prompt: "Why the ferry pays", pageCount: 3 }
    await ask("vanteloWorkspaces.startQuickGeneration", brief)
    const load = async () => (await ask("vanteloWorkspaces.loadQuickGeneration", project.id)).quick
    const isDone = async () => (await load()).activity.state === "completed"
    await until(isDone, () => `The deck isn't made: ${second.log("main").slice(-3000)}`, 60_000)
    const file = join(second.userData, "projects", project.id, "exports/v001.pptx")
    expect(slidesOf(file)).toContain("Why the ferry pays")
    expect(slidesOf(file)).toContain('name="Form ')
    // The main colour of the deck that the template was made of.
    expect(slidesOf(file, "ppt/theme/")).toContain("14233B")
  },
  patience,
)
