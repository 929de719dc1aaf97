import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test, vi } from "vitest"
import type { Conversation } from "../engine/testing/conversation.ts"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { press, writeBrief } from "./testing/deckSteps.ts"
import { heldPython } from "./testing/heldPython.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"
import { temporaryFolder } from "./testing/temporaryFolder.ts"
import { until } from "./testing/until.ts"

test("a deck whose engine dies twice is finished by its user, and no slide is drawn again", async () => {
  using folder = temporaryFolder({ holding: "" })
  const holding = join(folder.path, "holding")
  const python = join(folder.path, "python3")
  writeFileSync(python, heldPython(holding), { mode: 0o755 })

  let killed = false
  const killAmongPages = (conversation: Conversation) => {
    const saved = conversation.results.filter(({ name }) => name === "vantelo_save_page").length
    if (saved === 2 && !killed) killEngine()
    return presentationScript(conversation)
  }
  await using model = await ScriptedModel.open(killAmongPages, { key: "secret" })
  vi.stubEnv("VANTELO_PYTHON_PATH", python)
  await using vantelo = new RunningVantelo({ model: model.baseURL })
  vi.unstubAllEnvs()
  const killEngine = () => {
    killed = true
    for (const id of vantelo.processes("sidecar.ts")) process.kill(id, "SIGKILL")
  }

  const page = await vantelo.page()
  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")

  await page.getByText("Generation was interrupted").waitFor()
  const [projectId = ""] = readdirSync(join(vantelo.userData, "projects"))
  const slides = () => {
    const drawn = join(vantelo.userData, "projects", projectId, "svg_output")
    const names = readdirSync(drawn).filter((name) => /^\d\d_/.test(name))
    return Object.fromEntries(names.map((name) => [name, readFileSync(join(drawn, name), "utf8")]))
  }
  const firstSlides = slides()
  expect(Object.keys(firstSlides)).toHaveLength(2)
  await press(page, "Try again")

  await until(() => vantelo.processes("svg_to_pptx").length > 0)
  const allSlides = slides()
  expect(allSlides).toMatchObject(firstSlides)
  expect(Object.keys(allSlides)).toHaveLength(3)
  killEngine()
  await page.getByText("Generation was interrupted").waitFor()
  expect(await page.getByText("Building the PowerPoint file").count()).toBeGreaterThan(0)
  rmSync(holding)
  await press(page, "Try again")
  await page.getByText("Your deck is ready").waitFor()
  expect(slides()).toEqual(allSlides)
}, 240_000)
