/**
 * About how many tokens a model makes of a text: one for four letters of a Latin script, one for each character of
 * others, such as Chinese.
 */
export const estimate = (text: string): number => {
  const others = text.match(/[\u0250-\u{10ffff}]/gu)?.length ?? 0
  return Math.ceil((text.length - others) / 4) + others
}
