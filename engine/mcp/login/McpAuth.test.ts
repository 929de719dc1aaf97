import { assert, layer } from "@effect/vitest"
import { Effect } from "effect"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { engineServices } from "../../app/testing/engineServices.ts"
import * as Global from "../../foundation/environment/Global.ts"
import * as McpAuth from "./McpAuth.ts"

const login = { tokens: { accessToken: "token" }, serverUrl: "https://one.example/mcp" }

layer(engineServices([McpAuth.node, Global.node]), { excludeTestServices: true })("stored logins", (it) => {
  it.effect("survive damage to one of them, which is set aside", () =>
    Effect.gen(function* () {
      const file = join((yield* Global.Service).data, "mcp-auth.json")
      const damaged = JSON.stringify({ good: login, bad: { tokens: "?" } })
      writeFileSync(file, damaged)
      yield* McpAuth.use.updateOAuthState("__proto__", "state")
      assert.deepStrictEqual(yield* McpAuth.use.get("good"), login)
      assert.strictEqual(yield* McpAuth.use.getOAuthState("__proto__"), "state")
      assert.strictEqual(readFileSync(`${file}.damaged`, "utf8"), damaged)

      writeFileSync(file, "{ half")
      assert.deepStrictEqual(yield* McpAuth.use.all(), {})
      yield* McpAuth.use.clearOAuthState("nobody")
      assert.strictEqual(readFileSync(file, "utf8"), "{ half")
    }),
  )

  it.effect("belong to the address where they were made", () =>
    Effect.gen(function* () {
      yield* McpAuth.use.set("s", login)
      assert.isUndefined(yield* McpAuth.use.getForUrl("s", "https://other.example/mcp"))
      yield* McpAuth.use.updateClientInfo("s", { clientId: "client" }, "https://other.example/mcp")
      assert.isUndefined((yield* McpAuth.use.get("s"))?.tokens)
      assert.isUndefined(yield* McpAuth.use.get("constructor"))
    }),
  )
})
