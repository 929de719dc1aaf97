import { assert, layer } from "@effect/vitest"
import { Effect, Exit } from "effect"
import { pathToFileURL } from "node:url"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { serversWith } from "../lsp/testing/serversWith.ts"
import { openRepository } from "../project/testing/openFolder.ts"
import { LspTool } from "./LspTool.ts"
import { run, toolCall, toolServices } from "./testing/toolCall.ts"

const echo = (operation: string) => (question: unknown) => Effect.succeed([{ operation, question }])

const servers = serversWith({
  hasClients: (file) => Effect.succeed(file.endsWith(".ts")),
  definition: echo("definition"),
  documentSymbol: (uri) => Effect.succeed([{ name: uri }]),
  workspaceSymbol: echo("workspaceSymbol"),
})

const ask = (args: object) => {
  const { context, asked } = toolCall()
  const answer = run(LspTool, { filePath: "b.ts", line: 1, character: 3, ...args }, context)
  return Effect.map(Effect.provide(answer, servers), (result) => ({ ...result, asked }))
}

layer(toolServices([FSUtil.node]))("the tool for language servers", (it) => {
  it.effect("counts as editors do, and servers don't", () =>
    Effect.gen(function* () {
      const { inside, path } = yield* openRepository({ "a/b.ts": "" }, "a")
      const filePath = path("a/b.ts")
      const { title, output, metadata, asked } = yield* inside(ask({ operation: "goToDefinition" }))
      const result = [{ operation: "definition", question: { file: filePath, line: 0, character: 2, query: "" } }]
      assert.deepStrictEqual<unknown>([title, metadata["result"]], ["goToDefinition a/b.ts:1:3", result])
      assert.strictEqual(output, JSON.stringify(result, null, 2))
      const known = { operation: "goToDefinition", filePath, line: 1, character: 3 }
      assert.deepStrictEqual(asked, [{ permission: "lsp", patterns: ["*"], always: ["*"], metadata: known }])
    }),
  )

  it.effect("asks about a file, the project, or finds nothing", () =>
    Effect.gen(function* () {
      const { inside, path } = yield* openRepository({ "a/b.ts": "" }, "a")
      const symbols = yield* inside(ask({ operation: "documentSymbol" }))
      assert.strictEqual(symbols.title, "documentSymbol a/b.ts")
      assert.include(symbols.output, pathToFileURL(path("a/b.ts")).href)
      const found = yield* inside(ask({ operation: "workspaceSymbol" }))
      assert.strictEqual(found.title, "workspaceSymbol")
      assert.deepStrictEqual<unknown>(found.metadata["result"], [{ operation: "workspaceSymbol", question: "" }])
      const { output } = yield* inside(ask({ operation: "findReferences" }))
      assert.strictEqual(output, "No results found for findReferences")
    }),
  )

  it.effect.each([
    [{ filePath: "missing.ts" }, "File not found: "],
    [{ filePath: "c.txt" }, "No LSP server available for this file type."],
    [{ line: 0 }, "line"],
  ] as const)("refuses %o", ([args, message]) =>
    Effect.gen(function* () {
      const { inside } = yield* openRepository({ "b.ts": "", "c.txt": "" })
      const exit = yield* Effect.exit(inside(ask({ operation: "hover", ...args })))
      assert.isTrue(Exit.isFailure(exit))
      assert.include(String(exit), message)
    }),
  )
})
