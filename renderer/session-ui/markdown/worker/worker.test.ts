/*
 * Checks the parts of the worker directly, without starting a thread. Text and code are fed in one
 * character longer at a time, as they arrive while an answer is streamed, and each step is
 * compared with what the whole would give. The other tests fix single cases: unclosed fences, very
 * long lines and unknown languages.
 */
import { expect, it } from "vitest"
import type { CodeToken } from "../messages.ts"
import { createStreamingHighlighter } from "./codeHighlighter.ts"
import { createProjector, projectBlocks } from "./projectBlocks.ts"
import { renderMarkdown } from "./renderMarkdown.ts"

const text = `# Plan

First **the li

\`\`\`ts title="a"
const a = 1
\`\`\`

- one
- two
`

it("splits a text into blocks that together are the text, whatever its length", () => {
  // Starts with the empty text and ends with the full one, so cuts inside the bold words, the
  // fence and the list are all covered.
  for (let end = 0; end <= text.length; end++) {
    const part = text.slice(0, end)
    expect(
      projectBlocks(part, true)
        .map(({ raw }) => raw)
        .join(""),
    ).toBe(part)
  }
})

it("splits a text that grows as it does the whole, and one that was replaced anew", () => {
  // Holds places where a later line changes how earlier ones are read: === makes Title a heading,
  // | - | makes the row above it a table, and the blank lines inside the div and the indented code
  // may or may not end a block.
  const long = `${text}\n  more\n\n1. a\n\n   b\n\n| a |\n| - |\n| b |\n\nTitle\n===\n<div>\n\nc\n</div>\n\n    code\n\n    code\n${text}`
  const texts = createProjector()
  for (let end = 0; end <= long.length; end++) {
    const part = long.slice(0, end)
    expect(texts.project("a", part, true)).toEqual(projectBlocks(part, true))
  }
  // The same key now gets a text that doesn't continue the last one, so nothing kept from it may
  // show.
  expect(texts.project("a", "Something else", true)).toEqual(projectBlocks("Something else", true))
})

it("completes the end of a text that grows, and knows when code is closed", () => {
  const modes = (part: string, live = true) =>
    projectBlocks(part, live).map(({ mode, src, complete }) => [mode, src, complete])
  expect(modes("# A\n\nSome **bold")).toEqual([
    ["block", "# A\n\n", undefined],
    ["live", "Some **bold**", undefined],
  ])
  // Three backticks can't close a fence of four, so they belong to the code, which is still open.
  expect(modes("````md\n```\na\n```\n")).toEqual([["code", "```\na\n```", false]])
  expect(modes("````md\n```\n````")).toEqual([["code", "```", true]])
  // A text that is no longer live can't grow, so code without a closing fence counts as complete.
  expect(modes("```\na", false)).toEqual([["code", "a", true]])
  expect(modes("See [it][1].\n\n[1]: https://a.test", false)).toEqual([
    ["full", "See [it][1].\n\n[1]: https://a.test", undefined],
  ])
})

it("highlights code that grows as it does the whole, and its tokens spell the code", async () => {
  // The comment and the template string run over line ends, one of them \r\n, so the state of the
  // grammar must carry over from line to line.
  const code = "/* a\r\n b */ const x = `1\n${y}`\n\nreturn x\n"
  const blocks = createStreamingHighlighter()
  const request = { type: "highlight", id: 1, language: "TS" } as const
  const all: CodeToken[] = []
  const spelled = (tokens: readonly CodeToken[]) => tokens.map(([word]) => word).join("")
  for (let end = 0; end <= code.length; end++) {
    const part = code.slice(0, end)
    const { reset, stable, unstable } = await blocks.highlight({ ...request, key: "a", text: part, complete: false })
    // Just the first call for a key starts anew. Later ones send the stable tokens that were
    // added, which is why they are collected here, while unstable ones are replaced by each
    // answer.
    expect(reset).toBe(end === 0)
    all.push(...stable)
    expect(spelled([...all, ...unstable])).toBe(part)
  }
  const whole = await blocks.highlight({ ...request, key: "b", text: code, complete: true })
  expect(all).toEqual(whole.stable)
  expect(whole.stable.find(([word]) => word.includes("const"))?.[1]).toBe("color:var(--syntax-keyword)")
  // Code that was complete is not continued: sending it again under its key starts from the
  // beginning.
  expect((await blocks.highlight({ ...request, key: "b", text: code, complete: true })).reset).toBe(true)
})

it("leaves very long lines without colours, and colours those below", async () => {
  // 12 characters repeated 1000 times make a line of 12,000.
  const line = "const a = 1;".repeat(1000)
  const text = `${line}\nconst b = 2`
  const request = { type: "highlight", id: 1, key: "a", language: "ts", text, complete: true } as const
  const [long, , next] = (await createStreamingHighlighter().highlight(request)).stable
  expect([long, next]).toEqual([
    [line, ""],
    ["const", "color:var(--syntax-keyword)"],
  ])
})

it("names the language of code, and shows one that nobody knows as it is", async () => {
  // The quote in the language must be escaped, or it would end the class attribute.
  expect(await renderMarkdown('```nolang"\n<b>\n```')).toBe(
    '<pre class="shiki Tessaret"><code class="language-nolang&quot;">&lt;b&gt;</code></pre>\n',
  )
  expect(await renderMarkdown("```json\n1\n```")).toContain('<span style="color:var(--syntax-constant)">1</span>')
})
