/** What all pages of the scripted model are written with. */

export const escaped = (text: string): string =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`).replace(/\p{Cc}+/gu, " ")

/** What a chart or a table holds, for PowerPoint. */
export const dataOf = (content: object): string =>
  `<metadata type="application/json">${escaped(JSON.stringify(content))}</metadata>`

/** Red, green and blue, from 0 to 255. */
export const channelsOf = (colour: string): readonly number[] =>
  [1, 3, 5].map((start) => Number.parseInt(colour.slice(start, start + 2), 16))

/** How much a colour catches the eye, from 0 for a grey. */
export const vividness = (colour: string): number => {
  const channels = channelsOf(colour)
  return Math.max(...channels) - Math.min(...channels)
}
