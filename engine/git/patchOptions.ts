/** Git would look for changes in each submodule with a configuration that lies there. */
export const outsideSubmodules = "--ignore-submodules=dirty"

/** What `git diff` needs so that its patches look the same, and can be applied, whatever the user has set up. */
export const patchOptions = [
  "--no-ext-diff",
  "--no-textconv",
  "--no-color",
  "--no-relative",
  "--submodule=short",
  outsideSubmodules,
  "--src-prefix=a/",
  "--dst-prefix=b/",
]

/** The same for `git apply`: lines stay as they are. */
export const applyOptions = ["--whitespace=nowarn", "--no-ignore-whitespace"]

/** So many unchanged lines around a change that a patch holds the whole file. Git doubles it in 32 bits on Windows. */
export const PATCH_CONTEXT_LINES = 1_000_000_000
