import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, rmSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { createInterface } from "node:readline"
import { afterAll, assert, beforeAll, it } from "vitest"

const program = join(import.meta.dirname, "testing", "publishForever.ts")
const sessions = ["ses_a", "ses_b"]

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "events-"))
})
afterAll(() => rmSync(folder, { recursive: true }))

/** Gives the last event of each session that the engine reported before it was killed. */
const killAfter = async (reports: number, file: string) => {
  const engine = spawn(process.execPath, [program, file, ...sessions], { stdio: ["ignore", "pipe", "inherit"] })
  const ended = once(engine, "exit")
  const reported = new Map<string, number>()
  let count = 0
  for await (const line of createInterface(engine.stdout)) {
    const [session = "", seq] = line.split(" ")
    reported.set(session, Number(seq))
    if (++count === reports) engine.kill("SIGKILL")
  }
  assert.deepStrictEqual(await ended, [null, "SIGKILL"])
  return reported
}

it("an engine that is killed while it commits leaves dense histories, and tables that match them", async () => {
  const file = join(folder, "engine.db")
  for (const reports of [30, 300]) {
    const reported = await killAfter(reports, file)
    using db = new DatabaseSync(file)
    assert.deepStrictEqual(db.prepare("PRAGMA integrity_check").all(), [{ integrity_check: "ok" }])
    for (const session of sessions) {
      const events = db.prepare(
        "SELECT seq, data ->> 'content' AS content FROM event WHERE aggregate_id = ? ORDER BY seq",
      )
      const history = events.all(session)
      assert.deepStrictEqual(
        history.map(({ seq }) => seq),
        [...history.keys()],
      )
      assert.isAtLeast(history.length, (reported.get(session) ?? -1) + 1, "a reported event was lost")
      const last = db.prepare("SELECT seq FROM event_sequence WHERE aggregate_id = ?").get(session)
      assert.strictEqual(last?.seq ?? -1, history.length - 1)
      const todos = db.prepare("SELECT position AS seq, content FROM todo WHERE session_id = ? ORDER BY position")
      assert.deepStrictEqual(todos.all(session), history)
    }
  }
}, 90_000)
