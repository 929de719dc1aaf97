/*
 * Checks how inline code is classified as a path, an address or neither, which address is taken
 * from it, and how links in a document follow its text when the marking is repeated.
 */
import { expect, it } from "vitest"
import { inlineCodeKind } from "./inlineCodeKind.ts"
import { codeUrl, markCodeLinks, markInlineCode } from "./markInlineCode.ts"

it.each([
  ["path", ["src/main.rs", "C:\\Users\\me", "./run", "../lib", "/usr/bin", "README.md", "main.C", "index.d.ts"]],
  ["path", ["Dockerfile.dev", "Makefile", "LICENSE.txt"]],
  ["url", ["https://a.test/b c()", "HTTP://a.test"]],
  [undefined, ["/help", "/", "1.2.3", "git status", "foo()", "a=b", "ftp://a.test/b", ".nothing", "build", ""]],
])("takes for a %s: %j", (kind, texts) => {
  expect(texts.map(inlineCodeKind)).toEqual(texts.map(() => kind))
})

// Surrounding spaces and closing punctuation are cut off, but a bracket within the address refuses
// it.
it.each([
  [" https://a.test/b). ", "https://a.test/b"],
  ["http://a.test", "http://a.test/"],
  ["HTTPS://a.test", undefined],
  ["https://", undefined],
  ["https://a.test/(b)", undefined],
])("the address in %j is %s", (text, url) => {
  expect(codeUrl(text)).toBe(url)
})

it("links addresses in inline code, never in blocks or twice, and lets go of what is none any more", () => {
  const root = document.createElement("div")
  root.innerHTML =
    "<code>https://a.test/b).</code><pre><code>https://c.test</code></pre><a href='#'><code>https://d.test</code></a>"
  const mark = () => {
    markInlineCode(root)
    markCodeLinks(root)
  }
  // Marking runs twice to show that a linked address isn't linked again.
  mark()
  mark()
  expect(
    [...root.querySelectorAll("a.external-link")].map((link) => [link.getAttribute("href"), link.textContent]),
  ).toEqual([["https://a.test/b", "https://a.test/b)."]])
  root.querySelector("code")!.textContent = "a.ts"
  mark()
  expect(root.querySelector("a.external-link")).toBeNull()
  expect(root.querySelector<HTMLElement>("code")!.dataset["inlineCodeKind"]).toBe("path")
})
