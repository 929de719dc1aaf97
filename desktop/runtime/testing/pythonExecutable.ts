import { spawnSync } from "node:child_process"

/** Prints where the interpreter lies if it can run the skill pack. */
const PROBE = "import lxml.etree, PIL.Image, sys; print(sys.executable)"

const locate = (candidate: string) => spawnSync(candidate, ["-c", PROBE], { encoding: "utf8" }).stdout?.trim()

const findPython = (): string => {
  for (const candidate of ["python3", "/usr/bin/python3", "python"]) {
    const place = locate(candidate)
    if (place) return place
  }
  throw new Error("These tests need Python 3 with lxml and Pillow")
}

/** The interpreter that the project's scripts have chosen, or the first that serves. */
export const pythonExecutable = process.env.VANTELO_PYTHON_PATH ?? findPython()
