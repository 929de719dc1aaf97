import { expect, it, vi } from "vitest"
import { existsSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { WebSocket } from "ws"
import { at } from "../../git/testing/TestRepository.ts"
import { text, waitFor } from "../../testing/answers.ts"
import { openServer } from "../testing/openServer.ts"
import { openRemoteWorkspace } from "../testing/RemoteWorkspace.ts"

const root = "/experimental/workspace"

const open = async () => {
  const gate = Promise.withResolvers<void>()
  const engine = await openServer(
    [
      [({ prompt }) => prompt.includes("slow"), [text("Begun, "), waitFor(gate.promise), text("and done.")]],
      [() => true, ({ prompt }) => `Answer to ${prompt}.`],
    ],
    { environment: { TESSARET_EXPERIMENTAL_WORKSPACES: "true" } },
  )
  const folder = engine.folder({ "a.txt": "a\n" })
  const settings = join(folder, "tessaret.json")
  // The engine itself adds a missing schema, and that would be a change on both sides.
  const more = { $schema: "https://tessaret.ai/config.json", plugin: ["./second.mjs"] }
  writeFileSync(settings, JSON.stringify({ ...JSON.parse(readFileSync(settings, "utf8")), ...more }))
  const repository = at(folder)
  repository.git("init", "--quiet", "--initial-branch=main")
  repository.commit({})
  const ask = async (request: string, body?: unknown) => {
    const answer = await engine.ask(folder, request, body)
    if (answer.status >= 400) throw new Error(`${request}: ${answer.status} ${JSON.stringify(answer.body)}`)
    return answer.body
  }
  const say = (sessionID: string, words: string) =>
    ask(`POST /session/${sessionID}/message`, { parts: [{ type: "text", text: words }] })
  return { engine, folder, repository, ask, say, gate }
}

/** Gives how the connection ended, and what the terminal showed. */
const typeInto = (address: string) =>
  new Promise((resolve) => {
    const socket = new WebSocket(address)
    let shown = ""
    socket.on("open", () => socket.send("go on\n"))
    socket.on("message", (data, isBinary) => void (isBinary || (shown += data.toString())))
    socket.on("close", (code) => resolve([code, shown]))
    socket.on("unexpected-response", (_, { statusCode }) => resolve([statusCode, shown]))
  })

it("a session works in a second engine that dies in the middle, and both engines tell the same story", async () => {
  const { engine, folder, ask, say } = await open()
  await using _ = engine
  await using remote = await openRemoteWorkspace(folder)
  const workspace = await ask(`POST ${root}`, { type: "engine", branch: null })
  await remote.start()
  const status = async () => (await ask(`GET ${root}/status`))[0].status
  await vi.waitFor(async () => expect(await status()).toBe("connected"), { timeout: 30_000, interval: 200 })

  const { id } = await ask("POST /session", {})
  await say(id, "one")
  writeFileSync(join(folder, "a.txt"), "b\n")
  await ask(`POST /session/${id}/prompt_async`, { parts: [{ type: "text", text: "slow two" }] })
  await engine.model.received(({ prompt }) => prompt.includes("slow two"))
  await ask(`POST ${root}/warp`, { id: workspace.id, sessionID: id, copyChanges: true })
  expect(readFileSync(join(remote.folder, "a.txt"), "utf8")).toBe("b\n")
  expect((await ask(`GET /session/${id}`)).workspaceID).toBe(workspace.id)

  await say(id, "three")
  await ask(`POST /session/${id}/prompt_async`, { parts: [{ type: "text", text: "slow four" }] })
  await engine.model.received(({ prompt }) => prompt.includes("slow four"))
  await remote.kill()
  await remote.start()
  await vi.waitFor(async () => expect(await status()).toBe("connected"), { timeout: 30_000, interval: 200 })
  await say(id, "five")

  const place = `workspace=${workspace.id}`
  const terminal = await ask(`POST /pty?${place}`, { command: "env", args: ["sh", "-c", "read line; pwd"] })
  const guard = { method: "POST", headers: { "x-tessaret-ticket": "1" } }
  const token = await fetch(`${engine.baseUrl}/pty/${terminal.id}/connect-token?${place}`, guard)
  const { ticket } = (await token.json()) as { ticket: string }
  const address = `${engine.baseUrl.replace("http", "ws")}/pty/${terminal.id}/connect?${place}&ticket=${ticket}`
  expect(await typeInto(address)).toEqual([1000, expect.stringContaining(remote.folder)])
  expect(await typeInto(address)).toEqual([403, ""])

  await ask(`POST ${root}/warp`, { id: null, sessionID: id })
  await say(id, "six")
  expect((await ask(`GET /session/${id}`)).workspaceID).toBeUndefined()
  await ask(`POST ${root}/warp`, { id: workspace.id, sessionID: id })
  await say(id, "seven")

  const of = (events: ReadonlyArray<any>) => events.filter(({ aggregate_id }) => aggregate_id === id)
  // What an answer has changed in files is noted a little later.
  await vi.waitFor(async () => {
    const [here, there] = [await ask("POST /sync/history", {}), (await remote.ask("POST /sync/history", {})).body]
    expect(of(there).length).toBeGreaterThan(10)
    expect(of(here)).toEqual(of(there))
  }, 10_000)
  const words = JSON.stringify((await ask(`GET /session/${id}/message`)).map(({ parts }: any) => parts))
  for (const word of ["one", "three", "five", "six", "seven"]) expect(words.split(`Answer to ${word}.`)).toHaveLength(2)
}, 120_000)

it("a working tree is a workspace of its own, and goes with its sessions", async () => {
  const { engine, folder, ask, say } = await open()
  await using _ = engine
  expect(await ask(`GET ${root}/adapter`)).toEqual([
    { type: "worktree", name: "Worktree", description: "Create a git worktree" },
  ])
  const workspace = await ask(`POST ${root}`, { type: "worktree" })
  expect(await ask(`GET ${root}/status`)).toEqual([{ workspaceID: workspace.id, status: "connected" }])
  const { id } = await ask("POST /session", {})
  writeFileSync(join(folder, "a.txt"), "b\n")
  await vi.waitFor(() => expect(readFileSync(join(workspace.directory, "a.txt"), "utf8")).toBe("a\n"))
  await ask(`POST ${root}/warp`, { id: workspace.id, sessionID: id, copyChanges: true })
  expect(readFileSync(join(workspace.directory, "a.txt"), "utf8")).toBe("b\n")
  expect((await say(id, "where")).info.path.cwd).toBe(workspace.directory)

  const born = await ask(`POST /session?workspace=${workspace.id}`, {})
  expect(born.directory).toBe(workspace.directory)
  await ask(`POST ${root}/warp`, { id: null, sessionID: born.id })
  expect((await ask(`GET /session/${born.id}`)).directory).toBe(folder)

  expect((await ask(`DELETE ${root}/${workspace.id}`)).id).toBe(workspace.id)
  expect((await ask("GET /session")).map((session: any) => session.id)).toEqual([born.id])
  expect(existsSync(workspace.directory)).toBe(false)
})

it("a workspace that can't be made leaves nothing behind", async () => {
  const { engine, folder } = await open()
  await using _ = engine
  const make = async (body: object) => (await engine.ask(folder, `POST ${root}`, body)).body.data?.message
  expect(await make({ type: "vm" })).toBe("Unknown workspace adapter: vm")
  expect(await make({ type: "worktree", branch: "main" })).toMatch(/main/)
  expect((await engine.ask(folder, `GET ${root}`)).body).toEqual([])
  expect((await engine.ask(folder, `POST ${root}/warp`, { id: "wrk_x", sessionID: "ses_x" })).body).toEqual({
    name: "NotFoundError",
    data: { message: "Workspace not found: wrk_x" },
  })
})
