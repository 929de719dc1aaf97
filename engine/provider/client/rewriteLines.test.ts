import { expect, it } from "vitest"
import { rewriteLines } from "./rewriteLines.ts"

it("rewrites whole lines, also one that is as long as a picture", { timeout: 10_000 }, async () => {
  const piece = "a".repeat(65_536)
  const pieces = ["data: ol", "d ü\ndata: ", ...Array.from({ length: 300 }, () => piece), "\ndata: old"]
  const body = ReadableStream.from(pieces.map((text) => new TextEncoder().encode(text)))
  const response = new Response(body, { headers: { "content-type": "text/event-stream" } })
  const text = await rewriteLines(response, (lines) => lines.replaceAll("old", "new")).text()
  expect(text.replaceAll(piece, "")).toBe("data: new ü\ndata: \ndata: new")
})
