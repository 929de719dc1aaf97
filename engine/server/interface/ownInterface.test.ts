import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterAll, expect, it } from "vitest"
import { openServer } from "../testing/openServer.ts"

const root = mkdtempSync(join(tmpdir(), "interface-"))
const folder = join(root, "interface")
const files = {
  "interface/index.html": "<script src='/assets/a.js'></script>",
  "interface/assets/a.js": "1",
  "secret.txt": "secret",
}
for (const [name, text] of Object.entries(files)) {
  mkdirSync(dirname(join(root, name)), { recursive: true })
  writeFileSync(join(root, name), text)
}
afterAll(() => rmSync(root, { recursive: true }))

const open = (environment: Readonly<Record<string, string>> = {}) =>
  openServer([], { environment: { TESSARET_UI_FOLDER: folder, ...environment } })

const html = { headers: { accept: "text/html,*/*" } }

it("who asks for a page gets it at every address without a route, and programs hear of their mistakes", async () => {
  await using engine = await open()
  const ask = async (path: string, init: RequestInit = {}) => {
    const response = await fetch(engine.baseUrl + path, init)
    return [response.status, response.headers.get("content-type"), await response.text()]
  }
  const page = [200, "text/html", files["interface/index.html"]]
  expect(await ask("/", html)).toEqual(page)
  expect(await ask("/view/ses_1", html)).toEqual(page)
  expect(await ask("/assets/a.js?v=1")).toEqual([200, "text/javascript", "1"])
  expect(await ask("/sesion", { headers: { accept: "application/json" } })).toEqual([404, null, ""])
  expect(await ask("/session/x/promt", { ...html, method: "POST" })).toEqual([404, null, ""])
  expect(await ask("/..%2fsecret.txt")).toEqual([404, null, ""])
  expect((await ask("/doc", html))[1]).toBe("application/json")
  const policy = (await fetch(engine.baseUrl, html)).headers.get("content-security-policy")
  expect(policy).toContain("img-src 'self' data: blob:;")
})

it("the page can be switched off, and is only for those who know the password", async () => {
  await using silent = await open({ TESSARET_DISABLE_EMBEDDED_WEB_UI: "true" })
  expect((await fetch(silent.baseUrl, html)).status).toBe(404)
  await using locked = await openServer([], { password: "secret", environment: { TESSARET_UI_FOLDER: folder } })
  const refused = await fetch(locked.baseUrl, html)
  expect([refused.status, refused.headers.get("www-authenticate")]).toEqual([401, expect.stringMatching(/^Basic /)])
})
