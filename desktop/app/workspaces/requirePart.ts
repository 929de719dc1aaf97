/** A part of the application that could not be built, or not yet. */
export const requirePart = <Part>(part: Part | undefined, complaint: string): Part => {
  if (part === undefined) throw new Error(complaint)
  return part
}
