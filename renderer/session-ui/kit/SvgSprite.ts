/** One drawing of a sprite; icons refer to it by its id. */
export interface SpriteSymbol {
  readonly id: string
  readonly viewBox: string
  readonly body: string
}

const makeSprite = (id: string, symbols: readonly SpriteSymbol[]) => {
  const sprite = document.createElementNS("http://www.w3.org/2000/svg", "svg")
  sprite.id = id
  sprite.setAttribute("aria-hidden", "true")
  sprite.setAttribute("width", "0")
  sprite.setAttribute("height", "0")
  sprite.style.position = "absolute"
  sprite.style.overflow = "hidden"
  sprite.innerHTML = symbols
    .map((symbol) => `<symbol id="${symbol.id}" viewBox="${symbol.viewBox}">${symbol.body}</symbol>`)
    .join("")
  return sprite
}

/**
 * Returns the function that every icon of a set calls when it mounts: it brings the set's drawings into the document,
 * once, unless a sprite with this id is already there.
 */
export const spriteInserter = (id: string, symbols: () => readonly SpriteSymbol[]): (() => void) => {
  let spriteInserted = false
  return () => {
    if (spriteInserted || typeof document === "undefined") return
    if (!document.getElementById(id)) {
      if (!document.body) return
      document.body.prepend(makeSprite(id, symbols()))
    }
    spriteInserted = true
  }
}
