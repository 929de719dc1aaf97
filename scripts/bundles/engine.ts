import { defineConfig, type Plugin } from "vite"
import { oneFile } from "./oneFile.ts"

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

export default defineConfig(oneFile({ room: "engine", input: "index.ts", file: "engine.js", plugins: [ownPackages] }))
