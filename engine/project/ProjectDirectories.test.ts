import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { engineServices } from "../app/testing/engineServices.ts"
import * as Database from "../foundation/database/Database.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { ProjectTable } from "../foundation/database/tables/project.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import * as ProjectDirectories from "./ProjectDirectories.ts"

const { create, get, list, contains, remove } = ProjectDirectories.use
const projectID = ProjectID.make("p")

layer(engineServices([ProjectDirectories.node]))("the directories of a project", (it) => {
  it.effect("say whether something changed", () =>
    Effect.gen(function* () {
      const { db } = yield* Database.Service
      yield* db.insert(ProjectTable).values({ id: projectID, worktree: AbsolutePath.make("/a"), sandboxes: [] })
      const a = { projectID, directory: "/a" }
      const steps: ReadonlyArray<[ProjectDirectories.CreateInput, boolean, string | undefined]> = [
        [a, true, undefined],
        [{ ...a, strategy: "copy" }, false, undefined],
        [{ ...a, strategy: "copy", behavior: "replace" }, true, "copy"],
        [{ ...a, strategy: "copy", behavior: "replace" }, false, "copy"],
        [{ ...a, strategy: "git_worktree", behavior: "replace" }, true, "git_worktree"],
        [{ ...a, behavior: "replace" }, true, undefined],
        [{ ...a, behavior: "replace" }, false, undefined],
      ]
      for (const [input, changed, strategy] of steps) {
        assert.strictEqual(yield* create(input), changed)
        assert.strictEqual((yield* get(a))?.strategy, strategy)
      }
      const undone = db.transaction((tx) =>
        Effect.andThen(create({ projectID, directory: "/b" }, tx), Effect.fail("no" as const)),
      )
      yield* Effect.flip(undone)
      assert.deepStrictEqual(yield* list(projectID), [{ directory: AbsolutePath.make("/a") }])
      assert.deepStrictEqual([yield* remove(a), yield* remove(a), yield* contains(a)], [true, false, false])
    }),
  )
})
