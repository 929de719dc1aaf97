import { findPython } from "../installation/findPython.ts"

const locate = async (): Promise<string> => {
  const place = await findPython()
  if (place) return place
  throw new Error("These tests need Python 3.10 or newer with lxml and Pillow")
}

/** The interpreter that the project's scripts have chosen, or the first that serves. */
export const pythonExecutable = process.env.VANTELO_PYTHON_PATH ?? (await locate())
