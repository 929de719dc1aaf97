/*
 * Checks how sizes are computed and worded, and what a model is shown for each kind of resource
 * item. The second test sends one list through formatMcpResourceContent that holds a text, a
 * usable file, two refused files, an empty item and a plain string, and compares blocks and
 * attachments in order.
 */
import { assert, it } from "vitest"
import { base64Size, formatBytes, formatMcpResourceContent, MAX_MCP_RESOURCE_BLOB_BYTES } from "./mcpResourceContent.ts"

it("the size of a file is known from its letters", () => {
  const sizes = [
    ["", 0],
    ["QUJD", 3],
    ["QUI=", 2],
    ["Q\nQ= =", 1],
  ] as const
  for (const [text, size] of sizes) assert.strictEqual(base64Size(text), size)
  const texts = [1023, 1024, 1025, MAX_MCP_RESOURCE_BLOB_BYTES].map(formatBytes)
  assert.deepStrictEqual(texts, ["1023 B", "1 KB", "2 KB", "10 MB"])
})

it("a resource becomes texts, files that models read, and a word on the rest", () => {
  // The repeat count is cut to the whole number 13981011, which stands for 10485758 bytes, two
  // under the limit. Five more letters make 10485762 bytes, just over it, and rounding up shows
  // that as 11 MB.
  const largest = "A".repeat((MAX_MCP_RESOURCE_BLOB_BYTES / 3) * 4 - 2)
  // The first item has both text and blob, and its text wins. The string at the end is no object,
  // so it leaves no block.
  const contents = [
    { uri: "a://1", mimeType: "text/plain", text: "Hello", blob: "QUJD" },
    { uri: "a://2", mimeType: "image/png", blob: "QUJD" },
    { uri: "a://3", mimeType: "image/svg+xml", blob: "QUJD" },
    { uri: "a://4", mimeType: "image/png", blob: `${largest}AAAAA` },
    { uri: "a://5" },
    "nothing",
  ]
  const shown = formatMcpResourceContent("docs", "a://0", { contents })
  assert.deepStrictEqual(shown.text.split("\n\n"), [
    "Resource: a://1\nMIME: text/plain\nHello",
    "[Binary MCP resource attached: a://2 (image/png)]",
    "[Binary MCP resource omitted: a://3 (image/svg+xml, 3 B) is not a supported attachment type]",
    "[Binary MCP resource omitted: a://4 (image/png, 11 MB) exceeds 10 MB]",
    "[MCP resource content without text or blob: a://5]",
  ])
  const file = { type: "file", mime: "image/png", url: "data:image/png;base64,QUJD", filename: "a://2" }
  assert.deepStrictEqual(shown.attachments, [file as never])
  const empty = formatMcpResourceContent("docs", "a://0", { contents: [] })
  assert.deepStrictEqual([empty.contents, empty.text], [0, "MCP resource a://0 from docs returned no contents."])
})
