import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { LLMEvent } from "../../llm/LLMEvent.ts"
import { ToolResultValue } from "../../llm/ToolOutput.ts"
import type { FilePart } from "../../session/record/FilePart.ts"
import { partOf, question } from "../../session/testing/sessionStore.ts"
import * as Image from "../../file/image/Image.ts"
import * as Images from "../Images.ts"
import { normalizeAttachments } from "./normalizeAttachments.ts"
import { toolResultOutput } from "./toolResultOutput.ts"

const file = (mime: string): FilePart =>
  partOf(question(SessionID.make("ses_1")), { type: "file", mime, url: "data:,", filename: mime })

it("whoever ran the tool, its result has a title and a text", () => {
  const png = file("image/png")
  const cases = [
    [
      { output: "a", title: "T", metadata: { b: 1 }, attachments: [png, { type: "file" }] },
      ["T", "a", { b: 1 }, [png]],
    ],
    [{ output: "a", title: 1 }, ["search", "a", {}, undefined]],
    [{ found: 2 }, ["search", '{"found":2}', { found: 2 }, undefined]],
    ["plain", ["search", "plain", {}, undefined]],
    [undefined, ["search", "", {}, undefined]],
  ] as const
  for (const [value, expected] of cases) {
    const result = LLMEvent.toolResult({ id: "1", name: "search", result: ToolResultValue.make(value) })
    const { title, output, metadata, attachments } = toolResultOutput(result)
    assert.deepStrictEqual([title, output, metadata, attachments], expected as never)
  }
})

it.effect("pictures that are too large are left out, and the model reads that", () =>
  Effect.gen(function* () {
    const attachments = [file("image/png"), file("application/pdf"), file("image/gif"), file("image/webp")]
    const images: Images.Interface = {
      normalize: (picture) =>
        picture.mime === "image/webp" ? new Images.ResizerUnavailable() : new Image.DecodeError(),
    }
    const result = yield* normalizeAttachments({ title: "", metadata: {}, output: "Done", attachments }, images)
    assert.deepStrictEqual(
      result.attachments?.map(({ mime }) => mime),
      ["application/pdf", "image/webp"],
    )
    const note = "[2 images omitted: could not be resized below the image size limit.]"
    assert.strictEqual(result.output, `Done\n\n${note}`)
  }),
)
