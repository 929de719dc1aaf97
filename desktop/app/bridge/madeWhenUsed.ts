import { type ESTree, parseAst, type Plugin, transformWithOxc } from "vite"

/** Modules that describe records and do nothing else, so that it doesn't matter when they do it. */
const describing = /\/contracts\/\w+\.ts$|\/node_modules\/zod\/.+\.js$/

/**
 * Makes each constant of these modules when it is first used: `const a = f(b)` becomes `const a$made = maker(f(b$made()))`,
 * and every other use of `a` becomes `a$made()`. A window asks few of the channels, while making the records of all of them
 * takes longer than everything else that happens before its first frame.
 */
export const madeWhenUsed: Plugin = {
  name: "made-when-used",
  transform: {
    filter: { id: describing },
    handler: (code) => ({
      code: parseAst(code, { lang: "ts" }).body.flatMap(constantsIn).reduceRight(withMaker, code),
    }),
  },
  async renderChunk(chunk, _, { format }) {
    const names = new Set(Array.from(chunk.matchAll(made), ([, name = ""]) => name))
    // Modules that are loaded later declare their constants apart, at the outermost level.
    const declarations = new RegExp(`^${format === "es" ? "" : "\t"}var [^=;\n]+;$`, "gm")
    const code = chunk
      .replaceAll(made, "$1$$made = maker$$made(")
      .replaceAll(declarations, (list) =>
        list.replaceAll(/[^\s,;]+/g, (name) => (names.has(name) ? `${name}$made` : name)),
      )
    if (code.includes("MADE_WHEN_USED")) this.error("A constant is not declared as the others are")
    // This replaces a name only where it means nothing else.
    const define = Object.fromEntries(Array.from(names, (name) => [name, `${name}$made()`]))
    const result = await transformWithOxc(`${maker}\n${code}`, "chunk.js", { define })
    return { code: result.code, map: null }
  },
}

const maker = "const maker$made = (make) => { let made; return () => (made ??= make()) }"

/** How a constant looks between the two steps. */
const made = /([^\s,;(]+) = \/\* @__PURE__ \*\/ MADE_WHEN_USED\(/g

/**
 * Comments before the value go with it, or they would stand between the name and the maker. The browser skips a function
 * until it is called, but reads one with an arrow at once.
 */
const withMaker = (code: string, { id, end }: ESTree.VariableDeclarator) => {
  const start = code.indexOf("=", id.end) + 1
  return `${code.slice(0, start)} /* @__PURE__ */ MADE_WHEN_USED(function () { return (${code.slice(start, end)}) })${code.slice(end)}`
}

const constantsIn = (statement: ESTree.Statement | ESTree.ModuleDeclaration): readonly ESTree.VariableDeclarator[] => {
  const declaration = statement.type === "ExportNamedDeclaration" ? statement.declaration : statement
  if (declaration?.type !== "VariableDeclaration" || declaration.kind !== "const") return []
  return declaration.declarations.filter(({ id, init }) => id.type === "Identifier" && init && !isReady(init))
}

/** Texts, numbers, patterns and functions cost nothing before they are used. */
const isReady = ({ type }: ESTree.Expression) => /^(?:Literal|ArrowFunctionExpression|FunctionExpression)$/.test(type)
