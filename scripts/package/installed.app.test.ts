import { globSync, statSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { exportDeck, press, slidesOf, writeBrief } from "../../desktop/testing/deckSteps.ts"
import presentationScript from "../../desktop/testing/presentationScript.ts"
import { RunningVantelo } from "../../desktop/testing/RunningVantelo.ts"
import { temporaryFolder } from "../../desktop/testing/temporaryFolder.ts"
import * as ScriptedModel from "../../engine/testing/ScriptedModel.ts"
import { buildBundles } from "./buildBundles.ts"
import { layOut } from "./layOut.ts"

const contentOf = (folder: string) =>
  globSync("**", { cwd: folder }).map((path) => [path, statSync(join(folder, path)).mtimeMs])

test("an installed application makes a deck without its sources, and writes nothing where it lies", async () => {
  using folder = temporaryFolder({})
  const programs = join(folder.path, "My programs")
  await buildBundles()
  await layOut({ platform: "linux", arch: "x64" }, programs)
  const installed = contentOf(programs)

  await using model = await ScriptedModel.open(presentationScript, { key: "secret" })
  await using vantelo = new RunningVantelo({ launcher: join(programs, "vantelo"), model: model.baseURL })
  const page = await vantelo.page()
  await writeBrief(page, "Tides", "Why the sea comes back")
  await press(page, "Generate deck")
  await press(page, "Review slides")
  const file = await exportDeck(vantelo, page)
  await page.getByText("The PowerPoint file was exported to the selected location.").waitFor()
  expect(slidesOf(file)).toContain("Why the sea comes back")
  expect(contentOf(programs)).toEqual(installed)
}, 240_000)
