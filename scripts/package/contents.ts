/** What belongs into an installed application beside its main bundles. Paths begin at the project's root. */

/** Modules that run in a process or a thread of their own. Each becomes one file, which lies in its module's place. */
export const ownProcesses: readonly string[] = [
  "desktop/shell/sidecar/sidecar.ts",
  "engine/cli/main.ts",
  "engine/tool/code-mode/script/main.ts",
  "engine/tool/web/pageThread.ts",
]

/** Files and folders that are read while the application runs. Sources among them stay behind. */
export const readFiles: readonly string[] = [
  "desktop/dist/bridge.js",
  "desktop/dist/later.js",
  "desktop/host/chromium/companion",
  "desktop/host/chromium/page",
  "engine/dist/interface",
  "engine/prompt",
  "renderer/dist",
  "runtime/daz-urezid",
  "runtime/manifests",
]
