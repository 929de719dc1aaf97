/** Which way a text is read. The skill pack goes by the same rules. */

const rightToLeft = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

export const isRightToLeft = (text: string): boolean => rightToLeft.test(text)

/** Whether most of its letters belong to such a script. */
export const readsLeftwards = (text: string): boolean => {
  const letters = text.match(/\p{L}/gu) ?? []
  return isRightToLeft(text) && 2 * letters.filter(isRightToLeft).length >= letters.length
}

/** A text in both scripts is read like the others, unless its first letter is of the main one. So are items of lists. */
export const readsLeftwardsAmong = (text: string, othersDo: boolean): boolean => {
  if (othersDo && /^[•▪‣◦⁃]/.test(text)) return true
  const beginsSo = isRightToLeft(/\p{L}/u.exec(text)?.[0] ?? "")
  return beginsSo === readsLeftwards(text) ? beginsSo : othersDo
}
