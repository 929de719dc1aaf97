/*
 * Lists the project's described references as tagged text, sorted by name.
 */
import type { Reference } from "../../agent/References.ts"

/** Nothing, if there is none that agents are to know of. */
export const referencesText = (references: ReadonlyArray<Reference>): string | undefined => {
  // An empty description counts as none. The filter makes a new array and `toSorted` another, so
  // the caller's list keeps its order.
  const described = references
    .filter(({ description }) => description)
    .toSorted((one, other) => one.name.localeCompare(other.name))
  if (described.length === 0) return undefined
  return [
    "Project references provide additional directories that can be accessed when relevant.",
    "<available_references>",
    ...described.flatMap(({ name, path, description }) => [
      "  <reference>",
      `    <name>${name}</name>`,
      `    <path>${path}</path>`,
      `    <description>${description}</description>`,
      "  </reference>",
    ]),
    "</available_references>",
  ].join("\n")
}
