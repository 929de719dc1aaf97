/** The record or list that a text holds as JSON, or that is given as it is. */
export const readObject = (input: unknown): any => {
  if (typeof input !== "string") return typeof input === "object" && input !== null ? input : undefined
  try {
    const value: unknown = JSON.parse(input)
    return typeof value === "object" && value !== null ? value : undefined
  } catch {
    return undefined
  }
}
