import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"

/** A part of the application that could not be built, since the presentation runtime is missing. */
export const requirePart = <Part>(part: Part | undefined, complaint: string): Part => {
  if (part === undefined) throw new DazUrezidAdapterError("RUNTIME_NOT_FOUND", complaint)
  return part
}
