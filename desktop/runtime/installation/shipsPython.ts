import { existsSync } from "node:fs"
import { join } from "node:path"

/**
 * Whether this is an installed application that brings Python along. All others work with the machine's, as one that runs
 * from its sources does.
 */
export const shipsPython = (root: string): boolean => existsSync(join(root, "runtime", "runtime-manifest.json"))
