/*
 * Plays a whole session against a real server with a small language server and formatter of its
 * own. The scripted model writes a faulty file, sees the error in the tool's output and mends it
 * with an edit. The status routes are asked before and after, to show that the programs were put
 * to work by the edits.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { asks, call, returned } from "../../../testing/answers.ts"
import { openServer } from "../../testing/openServer.ts"

const languageServer = join(import.meta.dirname, "..", "..", "..", "lsp", "testing", "languageServer.ts")

/**
 * Rewrites the file named by its last argument without the white space around its text.
 */
const trim = `const fs = require("fs"), file = process.argv.at(-1); fs.writeFileSync(file, fs.readFileSync(file, "utf8").trim())`

const settings = {
  lsp: { words: { command: [process.execPath, languageServer], extensions: [".txt"] } },
  formatter: { trim: { command: [process.execPath, "-e", trim, "$FILE"], extensions: [".txt"] } },
}

it("an agent mends what its own edit broke, and everybody can see which programs helped", async () => {
  // The error stands at column 3 only if the formatter ran first: `wrong` starts there in `a wrong
  // word`, but at column 5 in the text as written. A missing error leads to the other reply, and
  // the later checks fail.
  await using engine = await openServer([
    [asks("a word"), call("write", { filePath: "a.txt", content: "  a wrong word  " })],
    [
      returned("write"),
      ({ results }) =>
        String(results[0]?.output).includes("ERROR [1:3] a wrong word")
          ? call("edit", { filePath: "a.txt", oldString: "wrong", newString: "good" })
          : "Nothing is said to be wrong.",
    ],
    [returned("edit"), ({ results }) => String(results.at(-1)?.output)],
  ])
  const folder = engine.folder({ "tessaret.jsonc": JSON.stringify(settings) })
  const client = engine.clientIn(folder)
  // Configuring a server doesn't start it; the list stays empty until a matching file is touched.
  expect((await client.lsp.status()).data).toEqual([])

  const { data: session } = await client.session.create({}, { throwOnError: true })
  const parts = [{ type: "text" as const, text: "Write a word" }]
  const answer = await client.session.prompt({ sessionID: session!.id, parts }, { throwOnError: true })
  expect(answer.data?.parts).toContainEqual(expect.objectContaining({ text: "Edit applied successfully." }))
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("a good word")

  const running = [{ id: "words", name: "words", root: "", status: "connected" }]
  expect((await client.lsp.status()).data).toEqual(running)
  const formatters = (await client.formatter.status()).data
  expect(formatters?.at(-1)).toEqual({ name: "trim", extensions: [".txt"], enabled: true })
})
