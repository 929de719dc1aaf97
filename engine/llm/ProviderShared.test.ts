/*
 * Covers the helpers that protocols share: checking media, turning tool results into text,
 * wrapping system updates, choosing a tool, counting tokens and describing stream errors. Effects
 * are run synchronously, and refusals are compared by their message. Most cases sit at an edge,
 * such as one byte over a limit or a value that JSON cannot carry.
 */
import { Effect } from "effect"
import { assert, describe, it } from "vitest"
import { ToolResultPart } from "./Content.ts"
import { Message } from "./Message.ts"
import {
  errorText,
  IMAGE_MIMES,
  matchToolChoice,
  MAX_MEDIA_DECODED_BYTES,
  subtractTokens,
  sumTokens,
  toolResultText,
  totalTokens,
  validateMedia,
  validateToolFile,
  wrappedSystemUpdate,
} from "./ProviderShared.ts"
import { ToolChoice, ToolDefinition } from "./Tool.ts"
import { ToolOutput, ToolResultValue } from "./ToolOutput.ts"

/**
 * `flip` swaps failure and success, so the error comes back as a value. If the effect succeeds
 * after all, `runSync` throws and the test fails.
 */
const reasonOf = <A>(effect: Effect.Effect<A, { readonly reason: { readonly message: string } }>) =>
  Effect.runSync(Effect.flip(effect)).reason.message

/**
 * Rows of the table below that give no type pass `undefined`, which selects the default
 * "image/png".
 */
const media = (data: string | Uint8Array<ArrayBuffer>, mediaType = "image/png") =>
  validateMedia("Gemini", { type: "media", mediaType, data }, IMAGE_MIMES)

describe("media", () => {
  it("are taken as base64, as a data URL and as bytes", () => {
    // "AAEC" is base64 for the bytes 0, 1, 2, so all three forms must give the same result. The
    // type is compared without regard to case and comes out in lower case.
    for (const data of ["AAEC", "data:IMAGE/png;base64,AAEC", new Uint8Array([0, 1, 2])]) {
      const { mime, dataUrl, bytes } = Effect.runSync(media(data, "IMAGE/PNG"))
      assert.deepStrictEqual([mime, dataUrl, ...bytes], ["image/png", "data:image/png;base64,AAEC", 0, 1, 2])
    }
  })

  // "AAE" and "AA" are no multiple of four characters, and "A===" has too much padding. In "AAF="
  // the F leaves a bit set that no byte uses, where canonical base64 needs zero. 29360132
  // characters are one group of four above the encoded limit; 27962028 pass that one but decode to
  // 27962028 / 4 * 3 = 20971521 bytes, one too many.
  it.for([
    ["does not support media type Image/TIFF", "AAEC", "Image/TIFF"],
    ["media data URL must contain valid base64", "data:image/png;base64,AA EC"],
    ["media data URL must contain valid base64", "data:image/png,AAEC"],
    ["media type image/png does not match data URL type image/GIF", "data:image/GIF;base64,AAEC"],
    ["media must contain valid base64", ""],
    ["media must contain valid base64", "AAE"],
    ["media must contain valid base64", "data:image/png;base64,AA"],
    ["media must contain valid base64", "A==="],
    ["media must contain canonical base64", "AAF="],
    ["media exceeds the 29360128 byte encoded limit", "A".repeat(29360132)],
    ["media exceeds the 20971520 byte decoded limit", "A".repeat(27962028)],
  ] as const)("are refused: %s", ([message, data, type]) => {
    assert.strictEqual(reasonOf(media(data, type)), `Gemini ${message}`)
  })

  it("may be as large as the limit, in every form", () => {
    const bytes = new Uint8Array(MAX_MEDIA_DECODED_BYTES)
    const { dataUrl } = Effect.runSync(media(bytes))
    // 20971520 bytes also encode to 27962028 characters, but the last of them is padding. The size
    // check has to take padding into account to let this through.
    assert.strictEqual(Effect.runSync(media(dataUrl)).bytes.length, bytes.length)
    assert.include(reasonOf(media(new Uint8Array(bytes.length + 1))), "decoded limit")
  })

  it("come from tools, too", () => {
    // The uri is an address and not a data URL, so it fails as base64.
    const file = { type: "file", uri: "https://example.com/a.png", mime: "image/png" } as const
    assert.include(reasonOf(validateToolFile("Gemini", file, IMAGE_MIMES)), "valid base64")
  })
})

describe("a tool's answer", () => {
  class Failure {
    readonly code = 1
  }
  // An array that contains itself, which `JSON.stringify` would throw on.
  const circle: Array<unknown> = []
  circle.push(circle)

  // An error is shown bare if it is a string and as JSON if it is a plain record. The class
  // instance and the circular array get what `String` makes of them, for the array an empty text.
  // A "json" result is always encoded, hence the quotes around "text" and "null" for `undefined`,
  // which has no JSON of its own.
  it.for([
    ["error", "It broke", "It broke"],
    ["error", { code: 1 }, '{"code":1}'],
    ["error", new Failure(), "[object Object]"],
    ["error", circle, ""],
    ["json", "text", '"text"'],
    ["json", undefined, "null"],
    ["text", 3, "3"],
    ["content", [{ type: "text", text: "a" }], '[{"type":"text","text":"a"}]'],
  ] as const)("becomes text: %s %o", ([resultType, result, text]) => {
    assert.strictEqual(toolResultText(ToolResultPart.make({ id: "a", name: "look", result, resultType })), text)
  })

  it("keeps its form between model and engine", () => {
    const text = { type: "text", text: "a" } as const
    const file = { type: "file", uri: "data:,", mime: "image/png" } as const
    // The structured value is used only when there is no content. A single text shrinks to a
    // "text" result, and anything with a file stays a list.
    const results = [[], [text], [text, file]].map((content) => ToolOutput.toResultValue({ structured: 1, content }))
    assert.deepStrictEqual(results, [
      { type: "json", value: 1 },
      { type: "text", value: "a" },
      { type: "content", value: [text, file] },
    ])
    for (const result of results) {
      // Going to an output and back must lose nothing that the result held.
      assert.deepStrictEqual(ToolOutput.toResultValue(ToolOutput.fromResultValue(result)!), result)
    }
    // An error has no counterpart among outputs.
    assert.isUndefined(ToolOutput.fromResultValue({ type: "error", value: "a" }))
  })

  it("is taken as it is if it has the form already", () => {
    const error = { type: "error", value: "no" } as const
    // The same object comes back, and the type passed beside it is ignored.
    assert.strictEqual(ToolResultValue.make(error, "text"), error)
    // This has a `type` that results use as well, but no `value`, so it counts as plain data and
    // is wrapped as JSON.
    assert.deepStrictEqual(ToolResultValue.make({ type: "text", text: "a" }).type, "json")
    // A "content" result needs a list; a string is none and leaves it empty.
    assert.deepStrictEqual(ToolResultValue.make("a", "content"), { type: "content", value: [] })
  })
})

describe("system updates", () => {
  const cache = { type: "ephemeral" } as const

  it("become one text with the cache hint of the last part", () => {
    // Only the last part carries a hint, and the joined text has to take it over.
    const message = Message.system([Message.text("Now"), { type: "text", text: "here", cache }])
    const part = Effect.runSync(wrappedSystemUpdate("Gemini", message))
    assert.include(part.text, "Now\nhere")
    assert.deepInclude(part.cache, cache)
  })

  it("hold nothing but text", () => {
    const message = Message.system({ type: "media", mediaType: "image/png", data: "" })
    assert.match(reasonOf(wrappedSystemUpdate("Gemini", message)), /Gemini system .*: text$/)
  })
})

describe("the choice of a tool", () => {
  // "required" answers "any" to show that the handler's value is returned, not the mode itself.
  const handlers = { auto: () => "auto", none: () => "none", required: () => "any", tool: (name: string) => name }
  const choose = (choice: Parameters<typeof ToolChoice.make>[0]) =>
    matchToolChoice("Gemini", ToolChoice.make(choice), handlers)

  it("is a mode or a name", () => {
    const look = new ToolDefinition({ name: "auto", description: "", inputSchema: {} })
    // A string that names a mode means that mode, and any other string is a tool's name. A
    // definition or `named` stands for the tool even where its name is also a mode.
    const choices = ["required", "look", look, ToolChoice.named("none")].map((choice) => Effect.runSync(choose(choice)))
    assert.deepStrictEqual(choices, ["any", "look", "auto", "none"])
    // The type promises a tool without naming one, which must fail.
    assert.include(reasonOf(choose({ type: "tool" })), "name")
  })
})

describe("tokens", () => {
  it("count only what is known", () => {
    // Unknown counts are skipped: 2 and 3 make 5. If nothing is known the result is `undefined`,
    // so that it is not mistaken for zero.
    assert.deepStrictEqual([sumTokens(), sumTokens(undefined, 2, 3)], [undefined, 5])
    assert.deepStrictEqual([subtractTokens(undefined, 2), subtractTokens(5, undefined)], [undefined, 5])
    // A reported total of 9 wins over the sum of 1 and 2; without one, the known parts are added
    // up.
    assert.deepStrictEqual([totalTokens(1, 2, 9), totalTokens(1, undefined, undefined)], [9, 1])
  })
})

describe("errors of a stream", () => {
  // Only a real `Error` has its message shown; a plain object with a `message` gets the general
  // text. The bigint is there because `JSON.stringify` would throw on it.
  it.for([
    [new Error("Broken"), "Broken"],
    [null, "null"],
    [undefined, "undefined"],
    [7n, "7"],
    [{ message: "hidden" }, "Unknown stream error"],
  ])("%s have a text", ([error, text]) => assert.strictEqual(errorText(error), text))
})
