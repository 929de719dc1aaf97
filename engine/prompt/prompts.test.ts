/*
 * Holds the prompt texts to what the code around them relies on: which family a model's name leads
 * to, where two generations differ, how often placeholders occur, and what a summary request
 * contains. The texts are read from Markdown files when the modules load, so a change of wording
 * alone can make a test here fail. The last test also runs the guide's examples through the real
 * configuration schema.
 */
import { assert, describe, it } from "@effect/vitest"
import { parse } from "jsonc-parser"
import * as ConfigParse from "../config/ConfigParse.ts"
import * as ConfigV1 from "../config/document/ConfigV1.ts"
import { schemaAddress } from "../config/schemaAddress.ts"
import * as Prompt from "./prompts.ts"

describe("the system prompt of a model without an agent's own", () => {
  // The first fitting pattern wins, so these rows pin the order: "gpt-4o" and "gpt-5-codex" also
  // fit the plain `gpt` pattern, which has to come after theirs. "gemini" lacks the hyphen and
  // "Claude" has a capital, so both get the default, whereas Trinity and Kimi match in either
  // case.
  it.each([
    ["gpt-4o", Prompt.beast_default],
    ["openai/o1-mini", Prompt.beast_default],
    ["gpt-5", Prompt.gpt_default],
    ["gpt-oss-120b", Prompt.gpt_default],
    ["gpt-5-codex", Prompt.codex_default],
    ["codex-mini", Prompt.default_default],
    ["google/gemini-3-pro", Prompt.gemini_default],
    ["gemini", Prompt.default_default],
    ["claude-sonnet-4", Prompt.anthropic_default],
    ["Claude", Prompt.default_default],
    ["arcee/Trinity-Large", Prompt.trinity_default],
    ["moonshot/Kimi-K2", Prompt.kimi_default],
    ["muse-spark-claude", Prompt.meta_default],
    ["llama", Prompt.default_default],
  ])("for %s is that of its family", (id, prompt) => {
    assert.deepStrictEqual(Prompt.provider({ api: { id } }), [prompt])
  })
})

describe("texts of the newer generation", () => {
  it.each([
    ["title", Prompt.title_default, Prompt.PROMPT_TITLE, ["≤", "→"]],
    ["exploration", Prompt.explore_default, Prompt.PROMPT_EXPLORE, ["Bash for"]],
    ["review", Prompt.review_default, Prompt.PROMPT_REVIEW, ["style preferences", "Great job"]],
  ] as const)("differ where that generation does: %s", (_, older, newer, differences) => {
    // The newer texts are made by replacing parts of the older ones, and a replacement that finds
    // nothing changes nothing without an error. Checking both sides catches that.
    for (const words of differences) {
      assert.include(older, words)
      assert.notInclude(newer, words)
    }
    // Catches a removal pattern that takes away far more than its one line or sentence.
    assert.closeTo(newer.length, older.length, 250)
  })
})

it("placeholders stand where the engine fills them in", () => {
  // Splitting gives one part more than there are occurrences.
  const count = (text: string, placeholder: string) => text.split(placeholder).length - 1
  // The returns belong to the check, as this text has them on each line: the placeholder must fill
  // a line alone.
  assert.strictEqual(count(Prompt.plan_mode_default, "\r\n${planInfo}\r\n"), 1)
  assert.strictEqual(count(Prompt.plan_mode_default, "${"), 1)
  assert.strictEqual(count(Prompt.initialize_default, "${path}"), 1)
  assert.strictEqual(count(Prompt.review_default, "${"), 0)
  assert.strictEqual(count(Prompt.review_default, "$ARGUMENTS"), 5)
})

describe("a request for a summary", () => {
  it("holds the summary that it continues, and what others add", () => {
    const request = Prompt.buildPrompt({
      previousSummary: "We built a bridge.",
      context: ["Mind the gap.", "And the tide."],
    })
    assert.include(request, "<previous-summary>\nWe built a bridge.\n</previous-summary>")
    assert.include(request, "Mind the gap.")
    assert.include(request, "And the tide.")
    // Without an earlier summary the whole block is left out, not written empty.
    assert.notInclude(Prompt.buildPrompt({ context: [] }), "previous-summary")
  })
})

it("the guide to the configuration shows only what the configuration accepts", () => {
  // The lazy match ends at the nearest closing fence, so neighbouring examples stay separate.
  const examples = [...Prompt.customize_tessaret_default.matchAll(/```jsonc?\n([^]*?)```/g)].map(([, json]) =>
    parse(json!, [], { allowTrailingComma: true }),
  )
  // Without this, a guide whose fences no longer match would give no examples, and the loop would
  // pass having checked nothing.
  assert.isAbove(examples.length, 5)
  for (const example of examples) ConfigParse.schema(ConfigV1.Info, example, "example")
  assert.include(Prompt.customize_tessaret_default, schemaAddress)
})
