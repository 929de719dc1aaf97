import { rm } from "node:fs/promises"
import { join } from "node:path"

/** A server whose file is gone ends by itself. So nobody has to end a process that may be another one by now. */
export const releaseConfirmationServer = (projectPath: string): Promise<void> =>
  rm(join(projectPath, "confirm_ui", ".server.json"), { force: true })
