import { createHash } from "node:crypto"
import { readFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { homedir } from "node:os"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import type { Page } from "playwright-core"
import { afterAll, beforeAll, expect, test } from "vitest"
import { descendantsOf } from "../process/processTree.ts"
import { until } from "../testing/until.ts"
import { call, FixtureApplication } from "./fixture/FixtureApplication.ts"

let application: FixtureApplication
let page: Page

beforeAll(async () => {
  // Chromium's processes say what they are for only without it.
  application = new FixtureApplication({ env: { GLIBC_TUNABLES: undefined } })
  page = await application.page()
})

afterAll(() => application[Symbol.asyncDispose]())

const namesSince = (start: number) => application.events.slice(start).map(([name]) => name)

test("the page's address takes ranges and gives back status and headers", async () => {
  const answer =
    await page.evaluate(`fetch("/range?a=b", { headers: { range: "bytes=2-5" } }).then(async (response) => [
    response.status, await response.text(), response.headers.get("content-range"), response.headers.get("x-range"),
    response.headers.get("x-query")])`)
  expect(answer).toEqual([206, "part", "bytes 2-5/8", "bytes=2-5", "a=b"])
  expect(await page.evaluate(`fetch("/missing").then(({ status }) => status)`)).toBe(404)
})

test("a reloaded page is reported, and finds the bridge again", async () => {
  const before = application.events.length
  await page.reload()
  await until(() => namesSince(before).includes("loaded"))
  expect(await call(page, "echo", "again")).toEqual(["again"])
})

test("links to other places are handed to the application, and own pages open no window", async () => {
  const before = application.events.length
  for (const id of ["outside", "window", "own", "mail"]) await page.click(`#${id}`)
  await page.evaluate(`open("https://example.com/script"); location.href = "mailto:script@example.com"; undefined`)
  await until(() => namesSince(before).length >= 5)
  expect(application.events.slice(before)).toEqual([
    ["leave-attempt", "https://example.com/outside"],
    ["leave-attempt", "https://example.com/window"],
    ["leave-attempt", "mailto:ada@example.com"],
    ["leave-attempt", "https://example.com/script"],
    ["leave-attempt", "mailto:script@example.com"],
  ])
  expect(page.context().pages()).toHaveLength(1)
})

test("what the browser's own menu opens elsewhere asks no server, and goes to the application", async () => {
  const asked: (string | undefined)[] = []
  const server = createServer((request, response) => {
    asked.push(request.url)
    response.end()
  }).listen(0, "127.0.0.1")
  const port = await until(() => server.listening && (server.address() as AddressInfo).port)
  const address = `http://127.0.0.1:${port}`
  const before = application.events.length
  const browser = await page.context().browser()!.newBrowserCDPSession()
  const { browserContextId } = await browser.send("Target.createBrowserContext")
  await browser.send("Target.createTarget", { url: `${address}/tab` })
  await browser.send("Target.createTarget", { url: `${address}/incognito`, browserContextId })
  const left = () => application.events.slice(before).filter(([name]) => name === "leave-attempt")
  await until(() => left().length >= 2)
  expect(left().map(([, url]) => url)).toEqual([`${address}/tab`, `${address}/incognito`])
  expect(asked).toEqual([])
  await until(async () => {
    const { targetInfos } = await browser.send("Target.getTargets")
    return targetInfos.filter(({ type }) => type === "page").length === 1
  })
  server.close()
})

test("a script can't put something else in the page's place", async () => {
  await page.evaluate(`location.href = URL.createObjectURL(new Blob(["gone"], { type: "text/html" })); undefined`)
  await page.evaluate(`location.href = "about:blank"; undefined`)
  expect(await call(page, "echo", "still here")).toEqual(["still here"])
})

test("windows obey again when the process of the browser's extension has died", async () => {
  const isExtension = (id: number) => readFileSync(`/proc/${id}/cmdline`, "utf8").includes("--extension-process")
  // The first window doesn't wait for it.
  const extensions = await until(() => {
    const found = descendantsOf(application.process.pid!).filter(isExtension)
    return found.length > 0 && found
  })
  for (const id of extensions) process.kill(id, "SIGKILL")
  expect(await call(page, "state", "maximized")).toBe("maximized")
  expect(await call(page, "state", "normal")).toBe("normal")
  expect(await call(page, "zoom", 1.5)).toBe(1.5)
  await call(page, "zoom", 1)
})

test("bounds, state and zoom change and are told", async () => {
  expect(await call(page, "bounds", { x: 10, y: 20, width: 700, height: 500 })).toMatchObject({
    width: 700,
    height: 500,
  })
  expect(await call(page, "state", "maximized")).toBe("maximized")
  expect(await call(page, "state", "normal")).toBe("normal")
  expect(application.events).toContainEqual(["state", "maximized"])
  const width = await page.evaluate<number>("innerWidth")
  expect(await call(page, "zoom", 2)).toBe(2)
  await until(async () => (await page.evaluate<number>("innerWidth")) < width)
  await page.reload()
  await until(async () => (await page.evaluate<number>("innerWidth")) < width)
  await call(page, "zoom", 1)
})

test("a zoom gesture zooms nothing by itself", async () => {
  await page.mouse.move(50, 50)
  await page.keyboard.down("Control")
  await page.mouse.wheel(0, -100)
  await page.keyboard.up("Control")
  expect(await application.event("zoom-gesture")).toEqual(["zoom-gesture", "in"])
  expect(await page.evaluate("devicePixelRatio")).toBe(1)
})

test("the menu of a text offers what can be done with it, and no more", async () => {
  const menu = async () => {
    await page.click("#text", { button: "right" })
    const items = page.getByRole("menuitem")
    return { items, names: await items.allTextContents() }
  }
  await page.fill("#text", "Ada")
  await page.press("#text", "End")
  expect((await menu()).names).toEqual(["Paste"])
  await page.keyboard.press("Escape")
  await page.locator("#text").selectText()
  const { items, names } = await menu()
  expect(names).toEqual(["Cut", "Copy", "Paste"])
  await items.getByText("Cut").click()
  await until(async () => (await page.inputValue("#text")) === "")
  expect(await items.count()).toBe(0)
  const { items: next } = await menu()
  await next.getByText("Paste").click()
  await until(async () => (await page.inputValue("#text")) === "Ada")

  const isOffered = await page.evaluate(`document.querySelector("h1").dispatchEvent(
    new MouseEvent("contextmenu", { bubbles: true, composed: true, cancelable: true }))`)
  expect([isOffered, await next.count()]).toEqual([false, 0])
})

test("keys of the browser do nothing, and those of the page still work", async () => {
  const leftToTheBrowser = (init: object) =>
    page.evaluate<boolean>(`document.body.dispatchEvent(
      new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...${JSON.stringify(init)} }))`)
  const commands = [{ key: "p" }, { key: "f" }, { key: "з", code: "KeyP" }].map((key) => ({ ...key, ctrlKey: true }))
  for (const key of [{ key: "F12" }, { key: "F3" }, ...commands]) {
    expect(await leftToTheBrowser(key), JSON.stringify(key)).toBe(false)
  }
  expect(await leftToTheBrowser({ key: "I", ctrlKey: true, shiftKey: true })).toBe(false)
  for (const key of ["c", "v", "x", "z", "a"]) expect(await leftToTheBrowser({ key, ctrlKey: true }), key).toBe(true)
})

test("edit commands act on what has the focus", async () => {
  await page.focus("#text")
  await call(page, "edit", "selectAll")
  await call(page, "edit", "delete")
  await until(async () => (await page.inputValue("#text")) === "")
  await call(page, "edit", "undo")
  await until(async () => (await page.inputValue("#text")) === "Ada")
})

test("the bridge knows where a chosen file lies", async () => {
  const path = new URL("./fixture/page/index.html", import.meta.url).pathname
  const session = await page.context().newCDPSession(page)
  const { result } = await session.send("Runtime.evaluate", { expression: `document.querySelector("#file")` })
  await session.send("DOM.setFileInputFiles", { files: [path], objectId: result.objectId ?? "" })
  expect(await page.evaluate(`api.pathForFile(document.querySelector("#file").files[0])`)).toBe(path)
  expect(await page.evaluate(`api.pathForFile(new File(["text"], "made.txt"))`)).toBe("")
})

test("the debugger of a page speaks its protocol", async () => {
  expect(await call(page, "debugger")).toMatchObject([{ root: { nodeName: "#document" } }, false])
})

test("a utility process answers, and its death is reported", async () => {
  const message = { text: "✓", list: [1, { deep: true }] }
  expect(await call(page, "utility", message)).toEqual({ answer: message })
  await call(page, "killUtility")
  const gone = { type: "Utility", name: "fixture utility", reason: "killed" }
  expect(await application.event("child-process-gone")).toEqual(["child-process-gone", gone])
  expect(await application.event("utility exit")).toEqual(["utility exit", null])
})

test("the clipboard's image can be read by the application, and not by the page", async () => {
  expect(await call(page, "clipboard")).toBeUndefined()
  await page.evaluate(`(async () => {
    const canvas = new OffscreenCanvas(3, 2)
    canvas.getContext("2d").fillRect(0, 0, 1, 1)
    await navigator.clipboard.write([new ClipboardItem({ "image/png": await canvas.convertToBlob() })])
  })()`)
  const image = `api.call("clipboard").then(({ width, height, png }) => [width, height, ...png.slice(1, 4)])`
  expect(await page.evaluate(image)).toEqual([3, 2, ...Buffer.from("PNG")])
  const read = `navigator.clipboard.read().then(() => "read", ({ name }) => name)`
  expect(await page.evaluate(read)).toBe("NotAllowedError")
})

test("the network log holds the newest events, within its size", async () => {
  const file = join(application.folder, "network.netlog")
  const size = 2 ** 21
  await call(page, "startLog", file, size)
  await page.evaluate(`(async () => {
    for (let turn = 0; turn < 20; turn++) {
      const requests = Array.from({ length: 20 }, (_, index) => fetch("/" + turn + "-" + index + "?" + "x".repeat(1000)))
      await Promise.all(requests)
    }
  })()`)
  await call(page, "stopLog")
  const log = readFileSync(file, "utf8")
  expect(JSON.parse(log)).toHaveProperty("traceEvents")
  expect([log.includes("/0-0?"), log.includes("/19-19?"), log.length < size]).toEqual([false, true, true])
})

test("a message box answers with the button, and with the one for cancelling when it is closed", async () => {
  const options = {
    type: "warning",
    message: "<Save>?",
    detail: "a & b",
    buttons: ["Save", "Don't", "Cancel"],
    cancelId: 2,
  }
  const ask = async (use: (box: Page) => Promise<unknown>) => {
    const opened = page.context().waitForEvent("page")
    const answer = call(page, "message", options)
    const box = await opened
    expect(await box.textContent("main")).toContain("<Save>?")
    // The box may be gone before Playwright has let go of the key.
    await use(box).catch(() => undefined)
    return await answer
  }
  expect(await ask((box) => box.getByRole("button", { name: "Don't" }).click())).toBe(1)
  expect(await ask((box) => box.keyboard.press("Escape"))).toBe(2)
  expect(await ask((box) => box.close())).toBe(2)
})

/** The next window with a question. */
const nextBox = async () => {
  const box = await page.context().waitForEvent("page")
  await box.waitForSelector("form, main")
  return box
}

/** Types a path, and answers the box that comes then. */
const typePath = async (box: Page, path: string) => {
  await box.fill("[name=path]", path)
  const next = nextBox()
  next.catch(() => undefined)
  await box.click(".default").catch(() => undefined)
  return next
}

test("without a system dialog the user types the path, and a wrong one is asked for again", async () => {
  const opened = nextBox()
  const answer = call(page, "saveFile", { title: "Save the deck", defaultPath: "deck.pptx" })
  const first = await opened
  expect(await first.inputValue("[name=path]")).toBe(join(homedir(), "deck.pptx"))
  // The host's own windows have the same menu.
  await first.locator("[name=path]").selectText()
  await first.click("[name=path]", { button: "right" })
  await first.getByRole("menuitem", { name: "Cut" }).click()
  await until(async () => (await first.inputValue("[name=path]")) === "")
  const again = await typePath(first, "~/no/such/folder/deck.pptx")
  expect(await again.textContent("output")).toBe("There is no such folder")
  const nameless = await typePath(again, application.folder)
  expect(await nameless.textContent("output")).toBe("This is a folder: add the file's name")
  const existing = join(application.folder, "instance.lock")
  const question = await typePath(nameless, existing)
  expect(await question.textContent("main")).toContain(existing)
  void question
    .getByRole("button", { name: "Replace" })
    .click()
    .catch(() => undefined)
  expect(await answer).toBe(existing)
})

test("where the user types paths, a file of another kind is refused with those that fit", async () => {
  const opened = nextBox()
  const filters = [{ name: "Documents", extensions: ["lock", "pdf"] }]
  const answer = call(page, "openFiles", { title: "Add documents", multiple: true, filters })
  const again = await typePath(await opened, fileURLToPath(import.meta.url))
  expect(await again.textContent("output")).toBe("Only these kinds of files fit here: lock, pdf")
  const fitting = join(application.folder, "instance.lock")
  await again.fill("[name=path]", fitting)
  // The box may be gone before the click is confirmed.
  await again.click(".default").catch(() => undefined)
  expect(await answer).toEqual([fitting])
})

test("pages reach servers and web sockets on the loopback interface", async () => {
  const server = createServer().listen(0, "127.0.0.1")
  server.on("upgrade", ({ headers }, socket) => {
    const key = `${headers["sec-websocket-key"]}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`
    const accept = createHash("sha1").update(key).digest("base64")
    socket.end(
      `HTTP/1.1 101 Go\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Accept: ${accept}\r\n\r\n`,
    )
  })
  const port = await until(() => server.listening && (server.address() as AddressInfo).port)
  const connection = `new Promise((resolve) => {
    const socket = new WebSocket("ws://127.0.0.1:${port}")
    socket.onopen = () => resolve("open")
    socket.onerror = () => resolve("refused")
  })`
  expect(await page.evaluate(connection)).toBe("open")
  server.close()
})

test("a page that hangs is reported, with the call stack of its script", async () => {
  await page.evaluate(`api.call("stack").then(() => setTimeout(function spin() {
    for (const end = Date.now() + 8000; Date.now() < end; );
  }, 100)); undefined`)
  expect((await application.event("stack"))[1]).toMatch(/^ {4}at spin \(.*:2:\d+\)/)
  await application.event("unresponsive")
  await application.event("responsive")
})

test("a page that crashes is reported, and can be loaded again", async () => {
  const before = application.events.length
  const session = await page.context().newCDPSession(page)
  void session.send("Page.crash").catch(() => undefined)
  expect(await application.event("gone")).toEqual(["gone", "crashed"])
  await until(() => namesSince(before).includes("loaded"))
  expect(await application.event("render-process-gone")).toEqual(["render-process-gone", "qz://renderer/index.html"])
})
