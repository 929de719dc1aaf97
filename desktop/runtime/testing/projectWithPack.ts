import { join } from "node:path"
import { pythonExecutable } from "./pythonExecutable.ts"
import { type Files, temporaryFolder } from "../../testing/temporaryFolder.ts"

/** A project beside a skill pack whose scripts do what the test needs: `path` is the project's folder. */
export const projectWithPack = (scripts: Files, files: Files = {}) => {
  const inProject = { "exports/.keep": "", "validation/.keep": "", ...files }
  const folder = temporaryFolder(
    Object.fromEntries([
      ...Object.entries(scripts).map(([name, text]) => [`pack/scripts/${name}`, text]),
      ...Object.entries(inProject).map(([name, content]) => [`project/${name}`, content]),
    ]),
  )
  const path = join(folder.path, "project")
  return {
    path,
    task: {
      project: { id: "board-meeting", projectPath: path, dazUrezidVersion: "6.4.0" },
      runtime: { skillRoot: join(folder.path, "pack") },
      pythonExecutable,
    },
    [Symbol.dispose]: folder[Symbol.dispose],
  }
}
