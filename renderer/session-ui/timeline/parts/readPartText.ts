import type { Part } from "@vantelo/engine/client/operations"

/** What a part says by now. */
export const readPartText = (accumulated: Readonly<Record<string, string>>, part: Part): string =>
  (accumulated[part.id] ?? ("text" in part ? part.text : undefined) ?? "").trim()
