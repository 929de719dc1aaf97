/** The virtual environment of a Python project, which holds what the project imports. */
import { join } from "node:path"
import { ifThere } from "./find.ts"

const onWindows = process.platform === "win32"

const firstWith = async (root: string, program: string) => {
  const active = process.env["VIRTUAL_ENV"]
  const environments = [...(active ? [active] : []), join(root, ".venv"), join(root, "venv")]
  const path = onWindows ? ["Scripts", `${program}.exe`] : ["bin", program]
  const programs = await Promise.all(environments.map((environment) => ifThere(join(environment, ...path))))
  return programs.find((found) => found !== undefined)
}

export const pythonSettings = async (root: string): Promise<Readonly<Record<string, string>>> => {
  const pythonPath = await firstWith(root, "python")
  return pythonPath === undefined ? {} : { pythonPath }
}

export const findInEnvironment = (program: string) => (root: string) => firstWith(root, program)
