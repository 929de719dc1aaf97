/*
 * Drives the application through its first window, partly by clicks and partly by calls to the
 * `api` object in the page. The tests start a second instance on the home folder of the first to
 * see what was kept, after a normal end and after a kill. The last one checks who can reach `api`
 * at all.
 */
import type { Page } from "playwright-core"
import { expect, test } from "vitest"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

/**
 * A string matches any part of a button's name, so several may fit; the first is taken.
 */
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).first().click()
const theme = (page: Page) => page.evaluate("document.documentElement.dataset.theme")

test("the first window opens, remembers what is clicked, and leaves nothing behind", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  await press(page, "Settings")
  await press(page, /^Dark/)
  await press(page, "Collapse sidebar")
  // Drops what the page held in memory, so the collapsed sidebar and the theme must come from
  // storage.
  await page.reload()
  await page.getByRole("button", { name: "Expand sidebar" }).waitFor()
  expect(await theme(page)).toBe("dark")

  await page.close()
  // Closing the only page ends the application, with a code that means success.
  expect(await vantelo.exited).toBe(0)
  await vantelo.nothingLeft()
  // Scripts, styles, fonts and the bridge kept to the content policy, and nothing failed.
  expect([vantelo.log("renderer"), vantelo.log("window"), vantelo.log("protocol")]).toEqual(["", "", ""])

  // The same home with another language: the Chinese label shows that the language was read and
  // that the sidebar is still collapsed.
  await using again = new RunningVantelo({ home: vantelo.home, files: { "tessaret.global.dat": { language: "zh" } } })
  const next = await again.page()
  await next.getByRole("button", { name: "展开侧栏" }).waitFor()
  expect(await theme(next)).toBe("dark")
})

test("projects are there again after a kill, open where they were left, and go when they are deleted", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  for (const name of ["Board meeting", "季度汇报 📈"]) {
    const input = { name, workflowType: "quick-generate", language: "en" }
    const answer = await page.evaluate(`api.vanteloProjects.create(${JSON.stringify(input)})`)
    expect(answer).toMatchObject({ ok: true, data: { project: { name }, workspace: "quick-generate" } })
  }
  // SIGKILL leaves no time for saving at the end, so whatever `create` confirmed must be stored
  // already.
  vantelo.process.kill("SIGKILL")
  // One instance runs on a user-data folder at a time, so the next has to wait for this.
  await vantelo.nothingLeft()

  await using again = new RunningVantelo({ home: vantelo.home })
  const next = await again.page()
  // The project created last shows up without a click, hence the way back to the list next.
  await next.getByText("季度汇报 📈").waitFor()
  await press(next, "Back to projects")
  await next.getByText("All", { exact: true }).click()
  await press(next, "More actions：Board meeting")
  await next.getByRole("menuitem", { name: "Delete project" }).click()
  await next.getByRole("dialog").getByRole("button", { name: "Delete project" }).click()
  await next.getByText("The project was deleted.").waitFor()
  const names = (await next.getByRole("listitem").allInnerTexts()).join()
  expect([names.includes("季度汇报 📈"), names.includes("Board meeting")]).toEqual([true, false])
})

test("pages reach the application, and neither frames in them nor foreign pages do", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  const { windowIds } = JSON.parse(vantelo.file("tessaret.settings")) as { windowIds: string[] }
  expect(await page.evaluate("api.getWindowID()")).toBe(windowIds[0])
  await expect(page.evaluate(`api.vanteloProjects.open(" ")`)).rejects.toThrow("projectId")

  const focused = () => page.evaluate("document.querySelectorAll('button:focus-visible').length")
  await page.evaluate("api.setForceFocus(true)")
  // At most one element of a document has the focus, so more than three matches can only come from
  // the forced state.
  expect(await focused()).toBeGreaterThan(3)
  await page.evaluate("api.setForceFocus(false)")
  expect(await focused()).toBe(0)

  // A frame isn't even loaded.
  await page.evaluate(`document.body.append(Object.assign(document.createElement("iframe"), { src: "/index.html" }))`)
  await vantelo.logged("renderer", "frame-src 'none'")
  // The same page loses `api` once it shows foreign content.
  await page.goto("about:blank")
  expect(await page.evaluate("typeof api")).toBe("undefined")
})
