import { isRightToLeft } from "./direction.ts"

/** How wide text is, from the table of the skill pack: the same as in the deck. */
export interface FontMetrics {
  readonly characters: string
  readonly families: Readonly<Record<string, { readonly regular: readonly number[]; readonly bold: readonly number[] }>>
}

const wide =
  /[\u1100-\u11ff\u2e80-\ua4cf\ua960-\ua97f\uac00-\ud7ff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6\u{1f000}-\u{3ffff}]/u

/**
 * Macs write an accent as a character of its own, which stands on the one before. Joiners and signs that tell how to read take
 * no room either.
 */
const weightless = /[\u0300-\u036f]|[\u200b-\u200f\u202a-\u202e\u2060-\u2069]|[\ufe0e\ufe0f]/

/** In thousandths of the font size, for characters that the table lacks. */
const unlistedWidth = (character: string) => {
  if (wide.test(character)) return 1000
  // Arabic letters are narrower where they are joined, and vowels stand above and below them.
  if (isRightToLeft(character)) return /\p{M}/u.test(character) ? 0 : 480
  return weightless.test(character) ? 0 : 600
}

export class TextWidths {
  readonly #metrics: FontMetrics
  readonly #places: ReadonlyMap<string, number>

  constructor(metrics: FontMetrics) {
    this.#metrics = metrics
    this.#places = new Map(Array.from(metrics.characters, (character, index) => [character, index]))
  }

  of(
    text: string,
    { families, size, bold }: { readonly families: string; readonly size: number; readonly bold: boolean },
  ): number {
    const names = families.split(",").map((name) =>
      name
        .trim()
        .replaceAll(/^["']|["']$/g, "")
        .toLowerCase(),
    )
    const known = names.find((name) => Object.hasOwn(this.#metrics.families, name)) ?? "arial"
    const widths = this.#metrics.families[known]?.[bold ? "bold" : "regular"] ?? []
    const widthOf = (character: string) => widths[this.#places.get(character) ?? -1] ?? unlistedWidth(character)
    return (Array.from(text).reduce((sum, character) => sum + widthOf(character), 0) * size) / 1000
  }
}
