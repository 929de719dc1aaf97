/** ARIA states need the words: Solid writes a boolean as presence or absence. */
export const flag = (on: unknown): "true" | "false" => (on ? "true" : "false")

/** Marks an element with a `data-` attribute that has no value. */
export const marked = (on: unknown): "" | undefined => (on ? "" : undefined)
