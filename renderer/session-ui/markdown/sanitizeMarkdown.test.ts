/*
 * Runs pieces of HTML through `sanitizeMarkdown` and compares the returned string with the exact
 * markup expected, so the order of attributes counts too. Each row pairs an input with its result.
 */
import { expect, it } from "vitest"
import { sanitizeMarkdown } from "./sanitizeMarkdown.ts"

/**
 * Attributes are written out in the order they were set, `target` before `rel`.
 */
const outside = 'target="_blank" rel="noopener noreferrer"'

// A picture with a web address becomes a link, but a `span` inside another link, as links can't
// nest. `//a.test/b` names no scheme, so it ends as a `span` too.
it.each([
  ['<img src="https://a.test/?secret" alt="a chart">', `<a href="https://a.test/?secret" ${outside}>a chart</a>`],
  ['<img src="HTTP://a.test/b">', `<a href="HTTP://a.test/b" ${outside}>HTTP://a.test/b</a>`],
  ['<img src="//a.test/b" alt="b">', "<span>b</span>"],
  [
    '<a href="https://a.test"><img src="https://b.test" alt="b"></a>',
    `<a href="https://a.test" ${outside}><span>b</span></a>`,
  ],
  ['<img src="data:image/png;base64,AA==" srcset="https://a.test 2x">', '<img src="data:image/png;base64,AA==">'],
  [
    '<input type="image" src="https://a.test"><input type="checkbox" checked disabled>',
    '<input type="checkbox" checked="" disabled="">',
  ],
  ['<p style="background:url(https://a.test)">a</p><style>p{background:url(//a.test)}</style>', "<p>a</p>"],
  ['<svg><image href="https://a.test"/></svg><video src="https://a.test"></video><iframe src="//a.test"></iframe>', ""],
  ['<a href="javascript:alert(1)" onclick="alert(1)">a</a><a href="src/a.ts">b</a>', "<a>a</a><a>b</a>"],
  [
    '<span style="color:var(--syntax-type);font-style:italic">a</span>',
    '<span style="color:var(--syntax-type);font-style:italic">a</span>',
  ],
  ['<div style="position:fixed;inset:0" data-slot="markdown-copy-button">a</div>', "<div>a</div>"],
  ['<ol start="3"><li>a</li></ol>', '<ol start="3"><li>a</li></ol>'],
])("loads nothing from elsewhere and runs nothing: %s", (html, expected) => {
  expect(sanitizeMarkdown(html)).toBe(expected)
})
