import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { RunningVantelo } from "../testing/RunningVantelo.ts"
import { temporaryFolder } from "../testing/temporaryFolder.ts"

test("where there is no browser, the start ends with the reason", async () => {
  vi.stubEnv("VANTELO_BROWSER", "/none")
  onTestFinished(() => void vi.unstubAllEnvs())
  await using vantelo = new RunningVantelo()
  expect(await vantelo.exited).toBe(1)
  expect(vantelo.log("main")).toMatch(/could not start[^]+"\/none", which cannot be run/)
})

test("an engine that can't keep its data has its user told why", async () => {
  using home = temporaryFolder()
  const data = join(home.path, ".local/share")
  mkdirSync(data, { recursive: true })
  writeFileSync(join(data, "tessaret"), "")
  await using vantelo = new RunningVantelo({ home: home.path })
  const page = await vantelo.page()
  const [opened] = page
    .context()
    .pages()
    .filter((each) => each !== page)
  const dialog = opened ?? (await page.context().waitForEvent("page"))
  expect(await dialog.innerText("main")).toContain(`There is a file where Vantelo needs a folder: ${data}`)
})
