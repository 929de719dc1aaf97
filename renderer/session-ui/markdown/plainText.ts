const entities: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
}

export const escape = (text: string): string => text.replace(/[&<>"']/g, (sign) => entities[sign]!)

/** A text as it is, for as long as nothing better is there. */
export const fallback = (markdown: string): string => escape(markdown).replace(/\r\n?|\n/g, "<br>")
