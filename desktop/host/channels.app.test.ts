import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { until } from "../testing/until.ts"
import { call, FixtureApplication } from "./fixture/FixtureApplication.ts"

let application: FixtureApplication
let page: Page

beforeAll(async () => {
  application = new FixtureApplication()
  page = await application.page()
})

afterAll(() => application[Symbol.asyncDispose]())

test("the bridge is there before the page's first script", async () => {
  expect(await page.evaluate("document.documentElement.dataset.bridge")).toBe("object")
  expect(await page.evaluate("[Object.isFrozen(api), typeof host]")).toEqual([true, "undefined"])
})

test("calls answer, with texts, records and bytes of any size", async () => {
  const values = [{ name: "Ada", pages: [1, 2.5], none: null }, "✓", "x".repeat(300_000)]
  expect(await call(page, "echo", ...values)).toEqual(values)
  const bytes = await page.evaluate(`
    api.call("echo", Uint8Array.of(1, 2, 3), new Uint8Array(1_000_000).fill(7), { deep: [Uint8Array.of(9)] })
      .then(([small, large, record]) => [small.constructor.name, ...small, large.length, large[999_999], record.deep[0][0]])
  `)
  expect(bytes).toEqual(["Uint8Array", 1, 2, 3, 1_000_000, 7, 9])
})

test("a handler that throws rejects the call with its message and nothing else", async () => {
  const error = `api.call("fail", "No such project").catch((error) => [error.name, error.message])`
  expect(await page.evaluate(error)).toEqual(["Error", "No such project"])
  await expect(call(page, "unknown")).rejects.toThrow('Nothing answers the channel "unknown"')
})

test("the bridge script itself can refuse a call before it returns", async () => {
  const error = `(() => { try { api.refuse("at once") } catch (error) { return [error.name, error.message] } })()`
  expect(await page.evaluate(error)).toEqual(["RangeError", "at once"])
})

test("events keep their order, also while a long one is on its way", async () => {
  await page.evaluate(`heard = []; stop = api.on("news", (text) => heard.push(text.length)); undefined`)
  await call(page, "events", [300_000, 1, 100_000, 2])
  await until(() => page.evaluate<boolean>("heard.length === 4"))
  expect(await page.evaluate("heard")).toEqual([300_000, 1, 100_000, 2])
  await page.evaluate("stop()")
  await call(page, "events", [1])
  expect(await page.evaluate("heard.length")).toBe(4)
})

test("messages without an answer arrive in their order, whatever their length", async () => {
  // Short and long ones take different ways, and only now and then is the second one faster.
  const lengths = Array.from({ length: 150 }, () => [70_000, 1]).flat()
  await page.evaluate(`for (const length of ${JSON.stringify(lengths)}) api.tell("x".repeat(length))`)
  await application.event("told", lengths.length)
  const told = application.events.filter(([name]) => name === "told")
  expect(told.map(([, text]) => text.length)).toEqual(lengths)
})

test("foreign pages and frames reach nothing", async () => {
  const server = createServer((_request, response) => {
    response.setHeader("content-type", "text/html").end("<title>foreign</title>")
  }).listen(0, "127.0.0.1")
  const url = await until(() => server.listening && `http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
  try {
    await page.evaluate(`new Promise((loaded) => {
      const frame = Object.assign(document.createElement("iframe"), { src: "${url}", onload: loaded })
      document.body.append(frame)
    }).then(() => undefined)`)
    const frame = await until(() => page.frames().find((candidate) => candidate.url() === url))
    expect(await frame.evaluate("[document.title, typeof api]")).toEqual(["foreign", "undefined"])

    // In place of the application's page it isn't even shown.
    await page.evaluate(`location.href = "${url}"; undefined`)
    expect(await application.event("leave-attempt")).toEqual(["leave-attempt", url])
    expect(await call(page, "echo", "still here")).toEqual(["still here"])
  } finally {
    server.close()
  }
})

test("a page's script that gets hold of the line to the bridge can't change the bridge's world", async () => {
  const heard = await page.evaluate(`(async () => {
    const heard = []
    const { dispatchEvent } = EventTarget.prototype
    EventTarget.prototype.dispatchEvent = function (event) {
      if (event.type === "from-page") {
        const detail = { type: "publish", name: "fetch", value: { call: "taken" } }
        dispatchEvent.call(this, new CustomEvent("from-page", { detail }))
        this.addEventListener("from-bridge", ({ detail }) => detail.id === "taken" && heard.push(detail))
      }
      return dispatchEvent.call(this, event)
    }
    const [answer] = await api.call("echo", "x".repeat(100_000))
    EventTarget.prototype.dispatchEvent = dispatchEvent
    return [answer.length, heard.length]
  })()`)
  expect(heard).toEqual([100_000, 0])
})

test("a page of another origin has no bridge", async () => {
  await page.goto("about:blank")
  expect(await page.evaluate("typeof api")).toBe("undefined")
  await page.goto("https://renderer.qz.invalid/index.html")
  expect(await call(page, "echo", 1)).toEqual([1])
})
