/** Node runs TypeScript by itself, but neither inside packages nor where it stands for code, as an enum does. */
import { readFileSync } from "node:fs"
import { stripTypeScriptTypes } from "node:module"
import { compileFunction } from "node:vm"

export const isTypeScript = (address: string): boolean => /^file:[^?#]*\.[cm]?tsx?($|[?#])/.test(address)

/** Lines and columns stay the same if they can. */
const withoutTypes = (code: string): string => {
  try {
    return stripTypeScriptTypes(code)
  } catch {
    return stripTypeScriptTypes(code, { mode: "transform" })
  }
}

const isCommonJS = (code: string) => {
  try {
    compileFunction(code, ["exports", "require", "module", "__filename", "__dirname"])
    return true
  } catch {
    return false
  }
}

/** The module that a file holds, for Node's loader. */
export const compile = (file: string) => {
  const source = withoutTypes(readFileSync(file, "utf8"))
  return { source, format: isCommonJS(source) ? "commonjs" : "module" }
}
