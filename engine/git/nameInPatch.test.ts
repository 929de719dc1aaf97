import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Git from "./Git.ts"
import { nameInPatch } from "./nameInPatch.ts"
import { splitPatch } from "./splitPatch.ts"
import * as TestRepository from "./testing/TestRepository.ts"

layer(LayerNode.compile(Git.node))("the name in a patch", (it) => {
  it.effect("is the file's own, whatever characters it has", () =>
    Effect.gen(function* () {
      const names = ["\x01001", "\x07a", "\b\t\n\v\f\r", '"', "\\101", "a b", "é"]
      const { root, write } = yield* TestRepository.make()
      write(Object.fromEntries(names.map((name) => [name, "text\n"])))
      const { text } = yield* Git.use.patchAllUntracked(root, names)
      assert.sameMembers(splitPatch(text).map(nameInPatch), names)
    }),
  )
})
