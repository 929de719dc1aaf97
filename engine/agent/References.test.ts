import { assert, layer } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { engineServices } from "../app/testing/engineServices.ts"
import { openFolder } from "../project/testing/openFolder.ts"
import { evaluate } from "../permission/PermissionRule.ts"
import * as Catalux from "../provider/catalog/Catalux.ts"
import * as Agent from "./Agent.ts"
import * as References from "./References.ts"

const services = engineServices(
  [References.node, Agent.node],
  [[Catalux.node, Layer.mock(Catalux.Service, { get: () => Effect.succeed({}) })]],
)

layer(services, { excludeTestServices: true })("references", (it) => {
  it.effect("of a folder are known to today's agents, who may read there", () =>
    Effect.gen(function* () {
      const references = { docs: { path: "/srv/docs", description: "The manual" }, notes: "/srv/notes" }
      const { inside } = yield* openFolder({ "tessaret.json": JSON.stringify({ references }) })
      const found = yield* inside(References.Service.use((service) => service.list()))
      assert.deepStrictEqual(
        found.map(({ name, path, description }) => [name, path, description]),
        [
          ["docs", "/srv/docs", "The manual"],
          ["notes", "/srv/notes", undefined],
        ],
      )
      const build = yield* inside(Agent.use.get("build"))
      assert.strictEqual(evaluate("external_directory", "/srv/docs/a", build!.permission).action, "allow")
    }),
  )
})
