import { beforeEach, expect, it } from "vitest"
import { useOwnBody } from "../../testing/useOwnBody.ts"
import { spriteInserter } from "./SvgSprite.ts"

const symbols = () => [{ id: "icon-dot", viewBox: "0 0 20 20", body: '<circle r="4"/>' }]
const sprites = () => document.querySelectorAll("#sprite")

useOwnBody()
beforeEach(() => document.body.replaceChildren(document.createElement("main")))

it("brings a set's drawings into the document once, before everything else", () => {
  const ensureSprite = spriteInserter("sprite", symbols)
  ensureSprite()
  ensureSprite()
  expect(sprites()).toHaveLength(1)
  expect(document.body.firstElementChild).toBe(sprites()[0])
  expect(sprites()[0]!.innerHTML).toBe('<symbol id="icon-dot" viewBox="0 0 20 20"><circle r="4"></circle></symbol>')
})

it("shares a sprite that is already there", () => {
  document.body.innerHTML = '<svg id="sprite"></svg>'
  spriteInserter("sprite", symbols)()
  expect(sprites()).toHaveLength(1)
  expect(sprites()[0]!.childElementCount).toBe(0)
})

it("waits for the document's body", () => {
  const ensureSprite = spriteInserter("sprite", symbols)
  const { body } = document
  body.remove()
  ensureSprite()
  document.documentElement.append(body)
  expect(sprites()).toHaveLength(0)
  ensureSprite()
  expect(sprites()).toHaveLength(1)
})
