/*
 * Asks for pages the way a window does, but calls the answering function directly, with a
 * temporary folder as its root. The files in and beside that folder all hold the same ten digits,
 * so an answer's text shows at once which bytes were served, and a refusal can't be mistaken for a
 * file. The last test puts a small local server in the place of the files.
 */
import { once } from "node:events"
import { mkdirSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { afterEach, expect, it, vi } from "vitest"
import { testApplication } from "../../testing/testApplication.ts"
import { DEVELOPMENT_SERVER } from "./developmentServer.ts"
import { answerPage } from "./rendererProtocol.ts"

// The server's address is read from the environment at each request. Left behind, it would send
// other tests to a server that is closed by then.
afterEach(() => void vi.unstubAllEnvs())

/**
 * Each digit is its own offset: bytes 2 to 4 are "234".
 */
const text = "0123456789"

/** Pages in a folder, with a secret beside it. */
const testPages = () => {
  const application = testApplication()
  const root = join(application.userData, "pages")
  mkdirSync(join(root, "assets"), { recursive: true })
  // "pages-secret.txt" begins like the root's own name, so comparing the two paths as mere text
  // would take it for a file below the root.
  for (const file of ["pages/index.html", "pages/assets/a b.js", "secret.txt", "pages-secret.txt"]) {
    writeFileSync(join(application.userData, file), text)
  }
  const ask = async (url: string, headers = {}) => {
    const response = await answerPage(new Request(url, { headers }), root)
    return { status: response.status, headers: response.headers, text: await response.text() }
  }
  return { ask, [Symbol.dispose]: () => application[Symbol.dispose]() }
}

it("serves the files below the root, and only pages carry policies", async () => {
  using pages = testPages()
  const page = await pages.ask("qz://renderer/index.html?new#top")
  expect(page).toMatchObject({ status: 200, text })
  expect(page.headers.get("content-type")).toBe("text/html; charset=utf-8")
  expect(page.headers.get("document-policy")).toBe("include-js-call-stacks-in-crash-reports")
  expect(page.headers.get("content-security-policy")).toContain("default-src 'self'")
  // The policies go by the decoded file name. Going by the address, this spelling would get the
  // page without them.
  expect((await pages.ask("qz://renderer/index%2ehtml")).headers).toEqual(page.headers)
  const script = await pages.ask("qz://renderer/assets/a%20b.js")
  expect(script).toMatchObject({ status: 200, text })
  expect(script.headers.get("content-type")).toBe("text/javascript; charset=utf-8")
  expect(script.headers.has("document-policy")).toBe(false)
})

// These fail at different steps. "%zz" can't be decoded, and "..%2fsecret.txt" leaves the root
// once it is. A plain "../" is already resolved by the URL parser, which leaves a missing file
// below the root. A folder and a null byte fail only when they are read.
it.each([
  "qz://other/index.html",
  "https://renderer/index.html",
  "qz://renderer/missing.js",
  "qz://renderer/assets",
  "qz://renderer/../secret.txt",
  "qz://renderer/..%2fsecret.txt",
  "qz://renderer/%2e%2e%2fsecret.txt",
  "qz://renderer/assets%2f..%2f..%2fpages-secret.txt",
  "qz://renderer//etc/passwd",
  "qz://renderer/%00",
  "qz://renderer/%zz",
])("%s is not found", async (url) => {
  using pages = testPages()
  expect(await pages.ask(url)).toMatchObject({ status: 404, text: "Not found" })
})

// Ends beyond the file are cut to its size: "7-99" gives 7 to 9, and "-99" starts at 0. A start at
// the size itself, 10, has nothing to give and is a 416. Ranges that run backwards, are several or
// use another unit are ignored, and the whole file comes.
it.each([
  ["bytes=2-4", 206, "234", "bytes 2-4/10"],
  ["bytes=7-", 206, "789", "bytes 7-9/10"],
  ["bytes=7-99", 206, "789", "bytes 7-9/10"],
  ["bytes=-3", 206, "789", "bytes 7-9/10"],
  ["bytes=-99", 206, text, "bytes 0-9/10"],
  ["bytes=10-", 416, "", "bytes */10"],
  ["bytes=4-2", 200, text, null],
  ["bytes=0-1,4-5", 200, text, null],
  ["lines=1-2", 200, text, null],
])("the range %s is answered with status %i", async (range, status, part, place) => {
  using pages = testPages()
  const answer = await pages.ask("qz://renderer/index.html", { range })
  expect(answer).toMatchObject({ status, text: part })
  expect(answer.headers.get("content-range")).toBe(place)
})

it("while pages are being written, they come from their server, under the same address", async () => {
  using pages = testPages()
  // Echoes the path and the accept header, so that the answer tells what was passed on.
  const server = createServer(({ url, headers }, response) => {
    response.setHeader("content-type", "text/css").end(`${url} ${headers.accept}`)
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  vi.stubEnv(DEVELOPMENT_SERVER, `http://127.0.0.1:${port}`)
  try {
    // Resolved against the server as a relative address, "//example.com/a.css" would name another
    // host. Set as the path, it stays with the server.
    const style = await pages.ask("qz://renderer//example.com/a.css?t=1", { accept: "text/css" })
    expect(style).toMatchObject({ status: 200, text: "//example.com/a.css?t=1 text/css" })
    expect(style.headers.get("content-type")).toBe("text/css")
    const page = await pages.ask("qz://renderer/index.html")
    expect(page.headers.get("content-security-policy")).toContain(`ws://127.0.0.1:${port}`)
  } finally {
    server.closeAllConnections()
    server.close()
  }
})
