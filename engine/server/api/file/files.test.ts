/*
 * Checks the file routes over HTTP against a real folder that holds text, ignored files, binary
 * data and a link leading out of it. After the plain finding, listing and reading come the
 * refusals: paths that leave the directory, a directory that doesn't exist and a file that is too
 * large. The last step changes `a.log`, so it has to stay behind the listing and reading.
 */
import { symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { openServer } from "../../testing/openServer.ts"

it("files can be found, listed and read, and nothing outside the directory", async () => {
  await using engine = await openServer()
  const outside = engine.folder({ "secret.txt": "secret" }, "outside")
  const folder = engine.folder({
    ".gitignore": "*.log\nout/",
    "out/a.ts": "",
    "src/page.ts": "// é\nfindMe()\n",
    "a.log": "",
  })
  // The leading zero byte is what marks this file as binary; the three bytes are `AAEC` in base64.
  writeFileSync(join(folder, "image.png"), Buffer.from([0, 1, 2]))
  symlinkSync(outside, join(folder, "link"))
  // Gives the body on success and the bare status otherwise, so that refusals can be compared as
  // numbers.
  const get = async (path: string) => {
    const { status, body } = await engine.ask(folder, `GET ${path}`)
    return status === 200 ? body : status
  }
  // The offset is 6 because the first line takes six bytes: two slashes, a space, two for `é` and
  // one for the line break.
  expect(await get("/find?pattern=find..\\(")).toMatchObject([
    { path: { text: "src/page.ts" }, line_number: 2, absolute_offset: 6, submatches: [{ match: { text: "findMe(" } }] },
  ])
  // The directory has just been opened, and its files are still being listed.
  await expect.poll(() => get("/find/file?query=pag&dirs=false"), { timeout: 10_000 }).toEqual(["src/page.ts"])
  const listed = (await get("/file?path=.")) as ReadonlyArray<{ path: string; ignored: boolean }>
  expect(listed.map(({ path, ignored }) => `${path}${ignored ? " ignored" : ""}`)).toEqual([
    "out/ ignored",
    "src/",
    ".gitignore",
    "a.log ignored",
    "image.png",
    "tessaret.json",
  ])
  expect(await get("/file/content?path=src/page.ts")).toEqual({ type: "text", content: "// é\nfindMe()" })
  expect(await get("/file/content?path=missing")).toEqual({ type: "text", content: "" })
  expect(await get("/file/content?path=image.png")).toEqual({
    type: "binary",
    content: "AAEC",
    encoding: "base64",
    mimeType: "image/png",
  })
  // Three ways out of the folder: up through the parent, through the link, and by an absolute
  // path.
  const escapes = ["../outside/secret.txt", "link/secret.txt", join(outside, "secret.txt")]
  expect(await Promise.all(escapes.map((path) => get(`/file/content?path=${encodeURIComponent(path)}`)))).toEqual([
    500, 500, 500,
  ])

  const gone = { status: 400, body: { name: "BadRequest", data: { kind: "Query" } } }
  for (const request of ["GET /file?path=.", "GET /find?pattern=a", "GET /find/file?query=a"])
    expect(await engine.ask(join(folder, "gone"), request)).toMatchObject(gone)

  // Growing the empty file by truncation gives it its size without writing 400 million bytes. Both
  // the older and the newer route must refuse it with the same message.
  truncateSync(join(folder, "a.log"), 400_000_000)
  const tooLarge = "The file is larger than 20 MB"
  const refusal = { name: "BadRequest", data: { message: tooLarge, kind: "Query" } }
  expect(await engine.ask(folder, "GET /file/content?path=a.log")).toMatchObject({ status: 400, body: refusal })
  const newer = await engine.ask(folder, "GET /api/fs/read/a.log")
  expect(newer).toMatchObject({ status: 400, body: { _tag: "InvalidRequestError", message: tooLarge } })
})
