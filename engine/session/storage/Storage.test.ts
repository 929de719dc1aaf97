import { execFileSync } from "node:child_process"
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit } from "effect"
import * as Global from "../../foundation/environment/Global.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as Storage from "./Storage.ts"

const write = (file: string, document: unknown) => {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, typeof document === "string" ? document : JSON.stringify(document))
}

/** Runs a test over a data directory that holds these files. */
const withFiles = <A, E>(
  files: Readonly<Record<string, unknown>>,
  test: (data: string) => Effect.Effect<A, E, Storage.Service>,
) =>
  Effect.acquireUseRelease(
    Effect.sync(() => mkdtempSync(join(tmpdir(), "storage-"))),
    (data) => {
      for (const [file, document] of Object.entries(files)) write(join(data, file), document)
      const directories = Global.layerOf({ ...Global.Path, data })
      return Effect.provide(test(data), LayerNode.compile(Storage.node, [[Global.node, directories]]))
    },
    (data) => Effect.sync(() => rmSync(data, { recursive: true })),
  )

const { use } = Storage
const diffs = (id: string) => ["session_diff", id]

describe("stored documents", () => {
  it.effect("are read, listed, changed and removed by their key", () =>
    withFiles({}, () =>
      Effect.gen(function* () {
        assert.strictEqual((yield* Effect.flip(use.read(diffs("ses_1"))))._tag, "NotFoundError")
        yield* use.write(diffs("ses_2"), { count: 1 })
        yield* use.write(diffs("ses_1"), [])
        assert.deepStrictEqual(yield* use.list(["session_diff"]), [diffs("ses_1"), diffs("ses_2")])
        assert.deepStrictEqual(yield* use.list([]), [diffs("ses_1"), diffs("ses_2")])
        const add = use.update(diffs("ses_2"), (document) => void (document as { count: number }).count++)
        yield* Effect.replicateEffect(add, 20, { concurrency: "unbounded" })
        assert.deepStrictEqual(yield* use.read(diffs("ses_2")), { count: 21 })
        yield* use.remove(diffs("ses_2"))
        yield* use.remove(diffs("ses_2"))
        assert.deepStrictEqual(yield* use.list(["session_diff"]), [diffs("ses_1")])
      }),
    ),
  )

  it.effect("lie in their folder, whatever a key says", () =>
    withFiles({ "auth.json": { secret: 1 } }, (data) =>
      Effect.gen(function* () {
        for (const access of [use.read(diffs("../../auth")), use.write(diffs("../../auth"), {})]) {
          const exit = yield* Effect.exit(access as Effect.Effect<unknown, unknown, Storage.Service>)
          assert.isTrue(Exit.isFailure(exit) && Cause.hasDies(exit.cause))
        }
        assert.strictEqual(readFileSync(join(data, "auth.json"), "utf8"), '{"secret":1}')
      }),
    ),
  )
})

describe("documents of earlier builds", () => {
  const marker = (data: string) => readFileSync(join(data, "storage/migration"), "utf8")

  it.effect("move from a folder for each project to one for all, and their differences into files of their own", () => {
    const worktree = mkdtempSync(join(tmpdir(), "storage-"))
    const git = (...args: ReadonlyArray<string>) => execFileSync("git", args, { cwd: worktree, encoding: "utf8" })
    git("init", "--quiet")
    git("-c", "user.name=a", "-c", "user.email=a@b", "commit", "--quiet", "--allow-empty", "--message", "First")
    const project = git("rev-parse", "HEAD").trim()
    const diff = { file: "a", additions: 2, deletions: 1 }
    const session = { id: "ses_1", title: "Old", projectID: project, summary: { diffs: [diff, diff] } }
    const old = "project/some-folder/storage/session"
    const files = {
      [`${old}/info/ses_1.json`]: session,
      [`${old}/message/ses_1/msg_1.json`]: { id: "msg_1", path: { root: worktree } },
      [`${old}/part/ses_1/msg_1/prt_1.json`]: { id: "prt_1", text: "Hello" },
      "project/global/storage/session/info/ses_2.json": { id: "ses_2" },
    }
    return withFiles(files, (data) =>
      Effect.gen(function* () {
        assert.sameDeepMembers(
          [...(yield* use.list([]))],
          [
            ["message", "ses_1", "msg_1"],
            ["part", "msg_1", "prt_1"],
            ["project", project],
            ["session", project, "ses_1"],
            ["session_diff", "ses_1"],
          ],
        )
        const summary = { additions: 4, deletions: 2 }
        assert.deepStrictEqual(yield* use.read(["session", project, "ses_1"]), { ...session, summary })
        assert.deepStrictEqual(yield* use.read(diffs("ses_1")), [diff, diff])
        assert.deepStrictEqual(yield* use.read(["part", "msg_1", "prt_1"]), { id: "prt_1", text: "Hello" })
        assert.strictEqual(marker(data), "2")
      }),
    ).pipe(Effect.ensuring(Effect.sync(() => rmSync(worktree, { recursive: true }))))
  })

  it.effect("stay where they are once they have been moved, and wait while one can't be read", () =>
    Effect.gen(function* () {
      const summary = { diffs: [{ additions: 1, deletions: 0 }] }
      const session = { "storage/session/p/ses_1.json": { id: "ses_1", projectID: "p", summary } }
      const keys = (files: Readonly<Record<string, unknown>>) =>
        withFiles(files, (data) =>
          Effect.map(use.list([]), (found) => [
            found.map((key) => key.join("/")),
            existsSync(join(data, "storage/migration")) && marker(data),
          ]),
        )
      assert.deepStrictEqual(yield* keys({ ...session, "storage/migration": "1x" }), [
        ["session_diff/ses_1", "session/p/ses_1"],
        "2",
      ])
      assert.deepStrictEqual(yield* keys({ ...session, "storage/migration": "2" }), [["session/p/ses_1"], "2"])
      const damaged = { "project/a/storage/session/message/ses_2/msg_2.json": "{" }
      assert.deepStrictEqual(yield* keys({ ...session, ...damaged }), [["session/p/ses_1"], false])
    }),
  )
})
