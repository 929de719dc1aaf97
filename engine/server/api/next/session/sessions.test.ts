import { afterAll, beforeAll, describe, expect, it } from "vitest"
import { mkdirSync, rmSync } from "node:fs"
import { openServer } from "../../../testing/openServer.ts"

type Engine = Awaited<ReturnType<typeof openServer>>

describe("sessions of the newer generation, over HTTP", () => {
  let engine: Engine
  let folder: string
  const ask = (request: string, body?: unknown) => engine.ask(folder, request, body)
  const create = async (more: object = {}, directory = folder) =>
    (await ask("POST /api/session", { location: { directory }, ...more })).body.data

  beforeAll(async () => {
    engine = await openServer()
    folder = engine.folder()
  })
  afterAll(() => engine[Symbol.asyncDispose]())

  it("a list can be walked both ways, and meets each session once while new ones come", async () => {
    const directory = engine.folder()
    const made: Array<string> = []
    for (let count = 0; count < 7; count++) made.unshift((await create({}, directory)).id)
    const page = async (query: string) => (await ask(`GET /api/session?limit=3&${query}`)).body
    const met: Array<string> = []
    let last
    let { data, cursor } = await page(`directory=${encodeURIComponent(directory)}`)
    while (data.length > 0) {
      met.push(...data.map(({ id }: { id: string }) => id))
      await create({}, directory)
      last = cursor
      ;({ data, cursor } = await page(`cursor=${cursor.next}&order=asc`))
    }
    expect(cursor).toEqual({})
    expect(met).toEqual(made)
    const before = await page(`cursor=${last.previous}`)
    expect(before.data.map(({ id }: { id: string }) => id)).toEqual(made.slice(3, 6))
  })

  it("a conversation can be walked both ways", async () => {
    const { id } = await create()
    for (const agent of ["a", "b", "c", "d", "e"]) await ask(`POST /api/session/${id}/agent`, { agent })
    const page = async (query: string) => {
      const { body } = await ask(`GET /api/session/${id}/message?limit=2&${query}`)
      return { agents: body.data.map(({ agent }: { agent: string }) => agent).join(""), cursor: body.cursor }
    }
    const first = await page("order=asc&cursor=")
    const second = await page(`cursor=${first.cursor.next}`)
    const third = await page(`cursor=${second.cursor.next}`)
    expect([first, second, third].map(({ agents }) => agents)).toEqual(["ab", "cd", "e"])
    expect(await page(`cursor=${third.cursor.next}`)).toEqual({ agents: "", cursor: {} })
    expect((await page(`cursor=${second.cursor.previous}`)).agents).toBe("ab")
    const other = await create()
    expect((await ask(`GET /api/session/${other.id}/message?cursor=${first.cursor.next}`)).body.data).toEqual([])
  })

  it("a prompt that is sent again counts once, and another one under its name is refused", async () => {
    const { id } = await create()
    const prompt = { id: "msg_1", prompt: { text: "Hello" }, resume: false }
    const first = await ask(`POST /api/session/${id}/prompt`, prompt)
    expect(first).toMatchObject({ status: 200, body: { data: { id: "msg_1", delivery: "steer" } } })
    expect((await ask(`POST /api/session/${id}/prompt`, prompt)).body).toEqual(first.body)
    expect(await ask(`POST /api/session/${id}/prompt`, { ...prompt, prompt: { text: "Bye" } })).toMatchObject({
      status: 409,
      body: { _tag: "ConflictError", resource: "msg_1" },
    })
    expect((await ask("GET /api/session/active")).body).toEqual({ data: {} })
  })

  it("a session runs in its own folder, and can be read when that is gone", async () => {
    const directory = engine.folder()
    const { id } = await create({}, directory)
    expect((await create({ id, location: { directory: "elsewhere" } })).location).toEqual({ directory })
    rmSync(directory, { recursive: true })
    expect((await ask(`GET /api/session/${id}`)).body.data.id).toBe(id)
    expect((await ask(`GET /api/session/${id}/history`)).body.data).toHaveLength(0)
    const work = { "revert/stage": { messageID: "msg_1" }, prompt: { prompt: { text: "Write" } } }
    for (const [route, body] of Object.entries(work))
      expect(await ask(`POST /api/session/${id}/${route}`, body)).toMatchObject({
        status: 400,
        body: { field: "directory" },
      })
    mkdirSync(directory)
  })

  it("what is wrong with a request is said in the same form everywhere", async () => {
    const { id } = await create()
    const other = await create()
    await ask(`POST /api/session/${other.id}/agent`, { agent: "a" })
    const [message] = (await ask(`GET /api/session/${other.id}/message`)).body.data
    const cases: ReadonlyArray<readonly [request: string, body: unknown, status: number, error: object]> = [
      ["GET /api/session/nonsense", undefined, 400, { message: "Invalid session ID", field: "sessionID" }],
      ["GET /api/session/ses_gone", undefined, 404, { _tag: "SessionNotFoundError", sessionID: "ses_gone" }],
      ["GET /api/session?cursor=", undefined, 400, { message: "Invalid cursor" }],
      ["GET /api/session?cursor=%ff%00", undefined, 400, { message: "Invalid cursor" }],
      ["GET /api/session?limit=0", undefined, 400, { kind: "Query" }],
      [`GET /api/session/${id}/message?limit=201`, undefined, 400, { kind: "Query" }],
      [`GET /api/session/${id}/message?cursor=x&order=asc`, undefined, 400, { _tag: "InvalidCursorError" }],
      [`GET /api/session/${id}/message/${message.id}`, undefined, 404, { _tag: "MessageNotFoundError" }],
      [`GET /api/session/${id}/history?limit=101`, undefined, 400, { kind: "Query" }],
      [`POST /api/session/${id}/compact`, undefined, 503, { service: "session.compact" }],
      [`POST /api/session/${id}/prompt`, "", 400, { kind: "Payload" }],
      [`POST /api/session/${id}/prompt`, "{", 400, { kind: "Payload" }],
      ["POST /api/session", { location: { directory: "relative" } }, 400, { kind: "Payload", field: "location" }],
      ["POST /api/session", { location: { directory: `${folder}/tessaret.json` } }, 400, { field: "location" }],
      ["POST /api/session", { location: { directory: folder, workspaceID: "x" } }, 400, { kind: "Payload" }],
    ]
    for (const [request, body, status, error] of cases) {
      expect(await ask(request, body), request).toMatchObject({ status, body: error })
    }
  })
})
