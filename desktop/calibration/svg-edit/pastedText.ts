/** Whatever programs copy as a line break, as PowerPoint its vertical tab. */
const lineBreaks = /\r\n?|[\v\f\u2028\u2029]/g

/** No page can hold these, not even escaped. */
// oxlint-disable-next-line no-control-regex
export const unwritable = /[\u0000-\u0008\v\f\u000E-\u001F\uFFFE\uFFFF]|\p{Surrogate}/gu

/** Words from anywhere, as a page can hold them: one that refused them would refuse every later save as well. */
export const pastedText = (text: string): string => text.replaceAll(lineBreaks, "\n").replaceAll(unwritable, "")
