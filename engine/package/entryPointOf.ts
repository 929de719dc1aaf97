import { createRequire, registerHooks } from "node:module"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import type { Package } from "./PackageTree.ts"

/** The conditions under which `import` looks into a manifest's `exports`. */
const conditions = ["node", "import", "module-sync", "node-addons"]

/**
 * The address that `import` would load for this package in this tree, or nothing when it offers none. Node resolves names
 * from elsewhere only for `require`, so that gets the conditions of `import` while it looks.
 */
export const entryPointOf = (tree: string, { name }: Package): string | undefined => {
  const hook = registerHooks({ resolve: (specifier, context, next) => next(specifier, { ...context, conditions }) })
  try {
    return pathToFileURL(createRequire(join(tree, "package.json")).resolve(name)).href
  } catch {
    return undefined
  } finally {
    hook.deregister()
  }
}
