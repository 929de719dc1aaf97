/*
 * Opens a repository and a plain folder within a scope, asks the version control service for the
 * changes in each, and then checks that closing the scope has removed both from the disk.
 */
import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { existsSync } from "node:fs"
import * as Global from "../../foundation/environment/Global.ts"
import * as Vcs from "../../git/Vcs.ts"
import { openFolder, openRepository } from "../../project/testing/openFolder.ts"
import * as Session from "../../session/Session.ts"
import { engineServices } from "./engineServices.ts"

layer(engineServices([Session.node, Vcs.node, Global.node]))("services for tests", (it) => {
  it.effect("work in a folder that goes with the test", () =>
    Effect.gen(function* () {
      const roots = yield* Effect.scoped(
        Effect.gen(function* () {
          const repository = yield* openRepository({ "sub/a.txt": "a" }, "sub")
          const plain = yield* openFolder({ "a.txt": "a" })
          repository.write({ "sub/b.txt": "b" })
          assert.lengthOf(yield* repository.inside(Vcs.use.status()), 1)
          assert.lengthOf(yield* plain.inside(Vcs.use.status()), 0)
          // Just the paths leave the scope, since the folders must be gone by the time
          // `existsSync` looks for them.
          return [repository.root, plain.root]
        }),
      )
      assert.deepStrictEqual(roots.map(existsSync), [false, false])
    }),
  )
})
