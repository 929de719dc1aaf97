import { readFileSync, renameSync, writeFileSync } from "node:fs"
import { join, relative, sep } from "node:path"
import type { Plugin, UserConfig } from "vite"
import { root as projectRoot } from "../step.ts"
import { type BundledRoom, externalPackages } from "./externalPackages.ts"

export interface OneFileOptions {
  /** The folder whose modules they are. */
  readonly room: BundledRoom
  readonly input: string
  /** Its name in `dist/`. */
  readonly file: string
  /** The folder in which it will run, if that is another one. */
  readonly place?: string | undefined
  readonly plugins?: readonly Plugin[]
}

/** Has Vite make one file of a room's modules, which Node loads several times faster than hundreds. */
export const oneFile = ({ room, input, file, place, plugins = [] }: OneFileOptions): UserConfig => {
  const root = join(projectRoot, room)
  const outDir = join(root, "dist")
  const unfinished = `${file}.unfinished`
  return {
    root,
    publicDir: false,
    plugins: [
      ...plugins,
      lateTls,
      ownAddresses(place ?? outDir),
      replaceAtOnce(join(outDir, unfinished), join(outDir, file)),
    ],
    resolve: { mainFields: ["module", "main"], dedupe: ["@ai-sdk/provider-utils"] },
    ssr: { noExternal: true, target: "node" },
    build: {
      ssr: true,
      target: "node24",
      outDir,
      emptyOutDir: false,
      rolldownOptions: {
        input,
        external: [...externalPackages[room]],
        // Names stay, for the stacks in the log.
        output: {
          entryFileNames: unfinished,
          codeSplitting: false,
          minify: { compress: false, mangle: { keepNames: true }, codegen: { removeWhitespace: true } },
        },
        checks: { ineffectiveDynamicImport: false },
      },
    },
  }
}

/** Modules that look for files beside them still find these. */
const ownAddresses = (place: string): Plugin => ({
  name: "own-addresses",
  transform: {
    filter: { id: { include: /\.ts$/, exclude: /\/node_modules\// }, code: "import.meta." },
    handler(code, id) {
      const path = relative(place, id).split(sep).join("/")
      const address = `new URL(${JSON.stringify(path)}, import.meta.url)`
      return {
        code: code.replaceAll(/import\.meta\.(url|dirname|filename)\b/g, (_, part: Part) => parts[part](address)),
      }
    },
  },
})

type Part = keyof typeof parts

const toPath = `process.getBuiltinModule("node:url").fileURLToPath`

const parts = {
  url: (address: string) => `${address}.href`,
  filename: (address: string) => `${toPath}(${address})`,
  dirname: (address: string) => `${toPath}(new URL(".", ${address}))`,
}

/**
 * Node reads all certificates of the system as soon as somebody loads its TLS module, as servers do that never use it. They
 * take more memory than most services of the engine.
 */
const lateTls: Plugin = {
  name: "late-tls",
  transform: {
    filter: { code: /["'](?:node:)?(?:tls|https)["']/ },
    handler: (code) => ({
      code: code.replaceAll(
        /\b(?:import \* as (\w+) from |const (\w+) = require\()["'](?:node:)?(tls|https)["']\)?/g,
        (_, imported: string | undefined, required: string | undefined, module: string) =>
          `const ${imported ?? required} = new Proxy({}, { get: (_, part) => process.getBuiltinModule("${module}")[part] })`,
      ),
    }),
  },
}

/** A process that starts meanwhile loads the old file or the new one, never a part. */
const replaceAtOnce = (unfinished: string, finished: string): Plugin => ({
  name: "replace-at-once",
  writeBundle() {
    writeFileSync(unfinished, inAscii(withLightHttp(readFileSync(unfinished, "utf8"))))
    renameSync(unfinished, finished)
  },
})

/** Whoever imports Node's HTTP module by its names loads a second client with it, which takes longer than all the rest. */
const withLightHttp = (code: string) =>
  code.replaceAll(
    /\bimport\s*\{([^}]*)\}\s*from\s*"node:http"/g,
    (_, names: string) => `const {${names.replaceAll(" as ", ": ")}} = process.getBuiltinModule("node:http")`,
  )

/** A single other character would double the memory of the text, and the time to read it. */
const inAscii = (code: string) =>
  code.replaceAll(/\\[\0-\x7f]|\\?[^\0-\x7f]/g, (found) => {
    const sign = found.charCodeAt(found.length - 1)
    return sign < 128 ? found : `\\u${sign.toString(16).padStart(4, "0")}`
  })
