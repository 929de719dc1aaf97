/*
 * Freezes the engine while two decks are being made. One deck is stopped by the user and must
 * pause soon; the other must be reported as failed and then finish after a new start.
 */
import { setTimeout as pause } from "node:timers/promises"
import { expect, test } from "vitest"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { until } from "./testing/until.ts"

/**
 * The delay keeps both decks unfinished until the engine is frozen.
 */
const slowly = async (conversation: Conversation) => {
  await pause(300)
  return presentationScript(conversation)
}

test("an engine that hangs keeps nobody from stopping a deck, and others go on once it is replaced", async () => {
  await using model = await ScriptedModel.open(slowly, { key: "secret" })
  await using vantelo = new RunningVantelo({ model: model.baseURL })
  const page = await vantelo.page()
  // Calls the page's `api` with the input written as a JSON literal, and fails the test unless the
  // answer is ok.
  const ask = async (call: string, input: object | string) => {
    const answer = await page.evaluate<{ ok: boolean; data: any }>(`api.${call}(${JSON.stringify(input)})`)
    expect(answer).toMatchObject({ ok: true })
    return answer.data
  }
  const load = async (projectId: string) => (await ask("vanteloWorkspaces.loadQuickGeneration", projectId)).quick
  const start = async (projectId: string) => {
    // Loaded anew for each start, since the interrupted project is started twice and its revision
    // may have moved on.
    const { projectRevision } = await load(projectId)
    const brief = { projectId, projectRevision, prompt: "Why the sea comes back", pageCount: 8 }
    return ask("vanteloWorkspaces.startQuickGeneration", brief)
  }
  const begin = async (name: string) => {
    const fields = { name, workflowType: "quick-generate", language: "en" }
    const { project } = await ask("vanteloProjects.create", fields)
    await start(project.id)
    return project.id as string
  }
  const [stopped, interrupted] = [await begin("Tides"), await begin("Storms")]
  // SIGSTOP freezes the processes without ending them, so no exit tells the application that
  // something is wrong.
  for (const id of vantelo.processes("sidecar.ts")) process.kill(id, "SIGSTOP")

  const pressed = Date.now()
  const { quick } = await ask("vanteloWorkspaces.stopQuickGeneration", { projectId: stopped })
  expect(quick.activity.state).toBe("paused")
  // Stopping mustn't wait for an answer from the frozen engine.
  expect(Date.now() - pressed).toBeLessThan(10_000)

  const state = async () => (await load(interrupted)).activity.state
  const says = () => "Nobody noticed the engine"
  await until(async () => (await state()) === "retryable-failed", says, 120_000)
  await start(interrupted)
  // Nothing here wakes the frozen processes, so only a replacement can complete the deck.
  await until(async () => (await state()) === "completed", says, 60_000)
}, 240_000)
