import { realpathSync, statSync } from "node:fs"
import { dirname, join } from "node:path"
import { samePath } from "../files/paths.ts"

/**
 * Finds a file that a workflow has left in a directory of the project's folder. It must really lie there: a link that
 * leads elsewhere, or a directory that is a link, does not count. The folder's own path must be free of links already.
 */
export const requireArtifactFile = (folder: string, directory: string, path: string, failure: string) => {
  const file = realpathSync(join(folder, path))
  const stats = statSync(file)
  if (!samePath(dirname(file), join(folder, directory)) || !stats.isFile()) throw new Error(failure)
  return { path: file, size: stats.size }
}
