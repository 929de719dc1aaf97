import { execFileSync } from "node:child_process"
import { join } from "node:path"
import { expect, test, vi } from "vitest"
import * as ScriptedModel from "../engine/testing/ScriptedModel.ts"
import { modelEnvironment } from "./app/modelSettings/modelEnvironment.ts"
import presentationScript from "./testing/presentationScript.ts"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

const fields = { providerName: "Scripted", modelId: "m", contextLength: 128_000, temperature: 0, maxOutput: 16_000 }

const readSlides = `
import sys, zipfile
deck = zipfile.ZipFile(sys.argv[1])
print(*(deck.read(name).decode() for name in deck.namelist() if name.startswith("ppt/slides/slide")))`

test("a user writes a brief, mends a title on the finished slides, and finds both in the file", async () => {
  await using model = await ScriptedModel.open(presentationScript, { key: "secret" })
  const environment = modelEnvironment({ ...fields, baseUrl: model.baseURL }, "secret")
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  await using vantelo = new RunningVantelo()
  vi.unstubAllEnvs()
  const page = await vantelo.page()
  page.setDefaultTimeout(80_000)
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click()

  await press("New project")
  await page.getByLabel("Name").fill("Tides")
  await press("Write the brief")
  await page.getByLabel("Brief").fill("Why the sea comes back")
  await press("Generate deck")
  await press("Review slides")
  await press("Text")
  await page.getByRole("textbox", { name: "Text" }).fill("Tides & moon")

  await page.getByLabel("What should change?").fill("The moon pulls")
  await press("Whole deck")
  await press("Propose a change")
  await press("Accept")
  await page.getByText("Accepted", { exact: true }).waitFor()

  const opened = page.context().waitForEvent("page")
  await press("Export PowerPoint file")
  const dialog = await opened
  const destination = join(vantelo.home, "tides.pptx")
  await dialog.fill("[name=path]", destination)
  await dialog.getByRole("button", { name: "OK" }).click()
  await page.getByText("The PowerPoint file was exported to the selected location.").waitFor()
  const slides = execFileSync("python3", ["-c", readSlides, destination]).toString()
  expect(slides).toContain("The moon pulls")
  expect(slides).toContain("Why the sea comes back")
}, 240_000)
