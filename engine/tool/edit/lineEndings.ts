export type LineEnding = "\n" | "\r\n"

export const normalizeLineEndings = (text: string): string => text.replaceAll("\r\n", "\n")

/** The text has bare line feeds. */
export const convertToLineEnding = (text: string, ending: LineEnding): string =>
  ending === "\r\n" ? text.replaceAll("\n", "\r\n") : text
