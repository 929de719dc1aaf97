import { setTimeout as pause } from "node:timers/promises"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { press, told, writeBrief } from "./testing/deckSteps.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

/** Takes its time, as models do, so that a deck is still in the making whenever it is stopped. */
const script = async (conversation: Conversation) => {
  await pause(300)
  return presentationScript(conversation)
}

let model: ScriptedModel.ScriptedModel
let vantelo: RunningVantelo
let page: Page

beforeAll(async () => {
  model = await ScriptedModel.open(script, { key: "secret" })
  vantelo = new RunningVantelo({ model: model.baseURL })
  page = await vantelo.page()
})

afterAll(async () => {
  await vantelo[Symbol.asyncDispose]()
  await model.close()
})

const ask = (call: string, input: object | string) =>
  page.evaluate<{ ok: boolean; data?: any }>(`api.${call}(${JSON.stringify(input)})`)

/** A project whose deck begins, and that can be stopped as soon as this returns. */
const begin = async (name: string) => {
  const fields = { name, workflowType: "quick-generate", language: "en" }
  const { project } = (await ask("vanteloProjects.create", fields)).data
  const brief = { projectId: project.id, projectRevision: 0, prompt: name, pageCount: 20 }
  const started = ask("vanteloWorkspaces.startQuickGeneration", brief)
  return { projectId: project.id as string, started }
}

/** Longer than the model thinks, and than the engine takes to start again. */
const isQuiet = async (name: string, patience = 2_000) => {
  const asked = () => model.requests.filter(({ prompt }) => prompt.includes(name)).length
  const before = asked()
  await pause(patience)
  expect(asked() - before, `requests for ${name} after it was stopped`).toBe(0)
}

const killEngine = () => {
  for (const id of vantelo.processes("sidecar.ts")) process.kill(id, "SIGKILL")
}

test("no request reaches the model after a deck was stopped, however soon", async () => {
  const rest = async (name: string, { projectId, started }: Awaited<ReturnType<typeof begin>>) => {
    await isQuiet(name)
    await started
    const { quick } = (await ask("vanteloWorkspaces.loadQuickGeneration", projectId)).data
    expect(quick.capabilities).toMatchObject({ start: { available: true }, stop: { available: false } })
  }
  const stopped: Array<Promise<void>> = []
  for (const delay of [0, 5, 20, 50, 100, 200, 400, 800, 1_400, 2_000]) {
    const name = `Stopped after ${delay} ms`
    const deck = await begin(name)
    await pause(delay)
    const { projectId } = deck
    expect(await ask("vanteloWorkspaces.stopQuickGeneration", { projectId })).toMatchObject({ ok: true })
    stopped.push(rest(name, deck))
  }
  await Promise.all(stopped)
}, 120_000)

test("nor after it was stopped or deleted while the engine starts anew", async () => {
  const end = async (call: string, input: (projectId: string) => object | string) => {
    const { projectId, started } = await begin(`Ended by ${call}`)
    await pause(50)
    expect(await ask(call, input(projectId))).toMatchObject({ ok: true })
    await isQuiet(`Ended by ${call}`, 8_000)
    await started
  }
  killEngine()
  await Promise.all([
    end("vanteloWorkspaces.stopQuickGeneration", (projectId) => ({ projectId })),
    end("vanteloProjects.deleteProject", (projectId) => projectId),
  ])
}, 120_000)

test("whoever presses Stop in the window has a deck that rests, and goes on with it later", async () => {
  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")
  await press(page, "Stop")
  await told(page, "Stopped")
  await isQuiet("Tides")
  await press(page, "Generate deck")
  await told(page, "Your deck is ready")
}, 120_000)
