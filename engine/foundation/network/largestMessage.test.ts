import { expect, it } from "vitest"
import { withLargestMessage } from "./largestMessage.ts"

it.each([
  ["one message", "application/json", ["12345", "67890", "1"], false],
  ["one event", "text/event-stream; charset=utf-8", ["12345", "67890", "1\n\n"], false],
  ["event after event", "text/event-stream", ["12345\n\n", "12345\r\n\r\n", "12345\n\n", "1"], true],
])("an answer may be as large as it likes, but no message in it: %s", async (_, type, pieces, isRead) => {
  const body = ReadableStream.from(pieces.map((piece) => new TextEncoder().encode(piece)))
  const answer = withLargestMessage(new Response(body, { status: 401, headers: { "content-type": type } }), 10)
  expect(answer.status).toBe(401)
  const text = await answer.text().catch(() => undefined)
  expect(text).toBe(isRead ? pieces.join("") : undefined)
})
