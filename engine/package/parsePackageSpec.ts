import parse from "npm-package-arg"

/** Reads a spec as the package manager does. Nothing for a text that it rejects. */
export const parsePackageSpec = (spec: string) => {
  try {
    return parse(spec)
  } catch {
    return undefined
  }
}
