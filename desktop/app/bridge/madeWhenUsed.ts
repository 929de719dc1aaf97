import { type ESTree, parseAst, type Plugin, transformWithOxc } from "vite"

/** Modules that describe records and do nothing else, so that it doesn't matter when they do it. */
const describing = /\/contracts\/\w+\.ts$|\/node_modules\/zod\/.+\.js$/

/**
 * Makes each constant of these modules when it is first used: `const a = f(b)` becomes `const a$ = maker(f(b$()))`, and
 * every other use of `a` becomes `a$()`. A window asks few of the channels, while making the records of all of them takes
 * longer than everything else that happens before its first frame.
 */
export const madeWhenUsed: Plugin = {
  name: "made-when-used",
  transform: {
    filter: { id: describing },
    handler: (code) => ({ code: parseAst(code, { lang: "ts" }).body.flatMap(valuesIn).reduceRight(withMaker, code) }),
  },
  async renderChunk(chunk, _, { format }) {
    const names = new Set(Array.from(chunk.matchAll(made), ([, name = ""]) => name))
    // Modules that are loaded later declare their constants apart, at the outermost level.
    const declarations = new RegExp(`^${format === "es" ? "" : "\t"}var [\\w$, ]+;$`, "gm")
    const code = chunk
      .replaceAll(made, "$1$$ = makerOf(")
      .replaceAll(declarations, (list) => list.replaceAll(/[\w$]+/g, (name) => (names.has(name) ? `${name}$` : name)))
    // This replaces a name only where it means nothing else.
    const define = Object.fromEntries(Array.from(names, (name) => [name, `${name}$()`]))
    const result = await transformWithOxc(`${makerOf}\n${code}`, "chunk.js", { define })
    return { code: result.code, map: null }
  },
}

const makerOf = "const makerOf = (make) => { let made; return () => (made ??= make()) }"

/** How a constant looks between the two steps. */
const made = /([\w$]+) = (?:\/\*.*?\*\/ )*MADE_WHEN_USED\(/g

/** The browser skips a function until it is called, but reads one with an arrow at once. */
const withMaker = (code: string, { start, end }: ESTree.Expression) =>
  `${code.slice(0, start)}/* @__PURE__ */ MADE_WHEN_USED(function () { return (${code.slice(start, end)}) })${code.slice(end)}`

const valuesIn = (statement: ESTree.Statement | ESTree.ModuleDeclaration): readonly ESTree.Expression[] => {
  const declaration = statement.type === "ExportNamedDeclaration" ? statement.declaration : statement
  if (declaration?.type !== "VariableDeclaration" || declaration.kind !== "const") return []
  return declaration.declarations.flatMap(({ id, init }) =>
    id.type === "Identifier" && init && !isReady(init) ? init : [],
  )
}

/** Texts, numbers, patterns and functions cost nothing before they are used. */
const isReady = ({ type }: ESTree.Expression) => /^(?:Literal|ArrowFunctionExpression|FunctionExpression)$/.test(type)
