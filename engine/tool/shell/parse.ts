/** Reads command lines as the shells do. The grammars are loaded with the first line. */
import { createRequire } from "node:module"
import { setFlagsFromString } from "node:v8"
import { Effect } from "effect"
import type { Parser } from "web-tree-sitter"

const require = createRequire(import.meta.url)

/**
 * The grammars run as they are first compiled. Optimising their huge functions takes seconds of the processor and 400 MB
 * that the process keeps, and lines are read no faster.
 */
const keepFirstCode = () => {
  for (const flag of ["--no-wasm-tier-up", "--no-wasm-dynamic-tiering"]) setFlagsFromString(flag)
}

const load = async () => {
  keepFirstCode()
  const { Language, Parser } = await import("web-tree-sitter")
  await Parser.init()
  const parserOf = async (grammar: string) => {
    const language = await Language.load(require.resolve(`@vscode/tree-sitter-wasm/wasm/tree-sitter-${grammar}.wasm`))
    return new Parser().setLanguage(language)
  }
  const [bash, powershell] = await Promise.all([parserOf("bash"), parserOf("powershell")])
  return { bash, powershell }
}

let parsers: Promise<Readonly<Record<"bash" | "powershell", Parser>>> | undefined

/** A failure, such as too few open files at that moment, isn't kept. */
const getParsers = () =>
  (parsers ??= load().catch((error: unknown) => {
    parsers = undefined
    throw error
  }))

/** Milliseconds. The engine does nothing else meanwhile, and a long line without sense would keep it for minutes. */
const patience = 3000

/** The line's syntax tree, which the scope releases. */
export const parse = Effect.fn("ShellTool.parse")(function* (command: string, ps: boolean) {
  const { bash, powershell } = yield* Effect.promise(getParsers)
  const parser = ps ? powershell : bash
  const end = performance.now() + patience
  const tree = parser.parse(command, null, { progressCallback: () => performance.now() > end })
  if (!tree) {
    // Otherwise it would go on with this line when it is given the next one.
    parser.reset()
    return yield* Effect.die(new Error("Failed to parse command"))
  }
  yield* Effect.addFinalizer(() => Effect.sync(() => tree.delete()))
  return tree.rootNode
})
