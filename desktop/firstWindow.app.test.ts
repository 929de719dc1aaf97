import { expect, test } from "vitest"
import { RunningVantelo } from "./testing/RunningVantelo.ts"

test("the first window opens, remembers what is clicked, and leaves nothing behind", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  const press = (name: string) => page.getByRole("button", { name }).click()
  const look = () =>
    page.evaluate(`[
      document.documentElement.lang,
      document.documentElement.dataset.theme,
      document.querySelector(".shell").dataset.sidebar,
    ]`)
  await press("Collapse sidebar")
  await press("Appearance: same as the system")
  await press("简体中文")
  expect(await look()).toEqual(["zh-CN", "dark", "collapsed"])
  await page.reload()
  await page.getByRole("button", { name: "展开侧栏" }).waitFor()
  expect(await look()).toEqual(["zh-CN", "dark", "collapsed"])

  await page.close()
  expect(await vantelo.exited).toBe(0)
  await vantelo.nothingLeft()
  // Scripts, styles, fonts and the bridge kept to the content policy, and nothing failed.
  expect([vantelo.log("renderer"), vantelo.log("window"), vantelo.log("protocol")]).toEqual(["", "", ""])

  await using again = new RunningVantelo({ home: vantelo.home })
  await (await again.page()).getByRole("button", { name: "展开侧栏" }).waitFor()
})

test("pages reach the application, and neither frames in them nor foreign pages do", async () => {
  await using vantelo = new RunningVantelo()
  const page = await vantelo.page()
  const { windowIds } = JSON.parse(vantelo.file("tessaret.settings")) as { windowIds: string[] }
  expect(await page.evaluate("api.getWindowID()")).toBe(windowIds[0])

  // A frame isn't even loaded.
  await page.evaluate(`document.body.append(Object.assign(document.createElement("iframe"), { src: "/index.html" }))`)
  await vantelo.logged("renderer", "frame-src 'none'")
  await page.goto("about:blank")
  expect(await page.evaluate("typeof api")).toBe("undefined")
})
