import { renameSync } from "node:fs"
import { join, relative, sep } from "node:path"
import { defineConfig, type Plugin } from "vite"

const root = import.meta.dirname
const outDir = join(root, "dist")
const unfinished = `engine.${process.pid}.js`

/** Loaded from their packages when they are needed: these bring programs of their own, or few users ever need them. */
const external = [
  /^@npmcli\//,
  /^@parcel\/watcher/,
  /^@vscode\//,
  /^@ai-sdk\/(?!anthropic$|openai|provider)/,
  "@openrouter/ai-sdk-provider",
  "google-auth-library",
  "sharp",
  "undici",
  "web-tree-sitter",
]

/** Modules that read files beside them still find these. */
const ownAddresses: Plugin = {
  name: "own-addresses",
  transform: {
    filter: { id: /\/engine\/(?!node_modules\/).*\.ts$/, code: "import.meta.url" },
    handler(code, id) {
      const path = relative(outDir, id).split(sep).join("/")
      return { code: code.replaceAll("import.meta.url", `new URL(${JSON.stringify(path)}, import.meta.url).href`) }
    },
  },
}

/** Modules that require a package, for it is slow to import, get it as part of the file. */
const ownPackages: Plugin = {
  name: "own-packages",
  transform: {
    filter: { id: /\/drizzle\.ts$/ },
    handler(code) {
      const packages = [...new Set(Array.from(code.matchAll(/require\("(.+?)"\)/g), ([, name]) => name))]
      const imports = packages.map((name, index) => `import * as package${index} from "${name}"\n`)
      const body = code.replaceAll(/require\("(.+?)"\)/g, (_, name) => `package${packages.indexOf(name)}`)
      return { code: imports.join("") + body }
    },
  },
}

/** An engine that starts meanwhile loads the old file or the new one, never a part. */
const replaceAtOnce: Plugin = {
  name: "replace-at-once",
  closeBundle: () => renameSync(join(outDir, unfinished), join(outDir, "engine.js")),
}

/** Names stay, for the stacks in the log. */
const minify = { compress: false, mangle: false, codegen: { removeWhitespace: true } }

/** Makes one file of the engine, which Node loads several times faster than a thousand. */
export default defineConfig({
  root,
  publicDir: false,
  plugins: [ownPackages, ownAddresses, replaceAtOnce],
  resolve: { mainFields: ["module", "main"] },
  ssr: { noExternal: true, target: "node" },
  build: {
    ssr: true,
    target: "node24",
    outDir,
    emptyOutDir: false,
    rolldownOptions: {
      input: "index.ts",
      external,
      output: { entryFileNames: unfinished, codeSplitting: false, minify },
      checks: { ineffectiveDynamicImport: false },
    },
  },
})
