/** From a text to a checked configuration, with errors that name the place. */
import { Cause, Exit, Predicate, Schema, SchemaAST, SchemaIssue } from "effect"
import { parse, type ParseError, printParseErrorCode } from "jsonc-parser"
import { isSecretName } from "../foundation/log/secrets.ts"
import { InvalidError, type Issue, JsonError } from "./ConfigErrorV1.ts"
import { asWritten, type FilledText, writtenKey } from "./FilledText.ts"
import { keepKeyOrder } from "./keepKeyOrder.ts"

const textUnderKey = /(?<="([^"\n]*)"\s*:\s*")(?:[^"\\\n]|\\.)+/g

/** Blots out the texts under keys that name a secret. Lines and columns stay where they are. */
const concealSecrets = (json: string): string =>
  json.replace(textUnderKey, (text: string, key: string) => (isSecretName(key) ? "*".repeat(text.length) : text))

const describe = (text: string, kind: string, offset: number): string => {
  const start = text.slice(0, offset).lastIndexOf("\n") + 1
  const line = text.slice(0, start).split("\n").length
  const column = offset - start + 1
  const [content = ""] = text.slice(start).split(/\r?\n/, 1)
  const place = `${kind} at line ${line}, column ${column}`
  const quoted = `   Line ${line}: `
  return content ? `${place}\n${quoted}${content}\n${" ".repeat(quoted.length + column - 1)}^` : place
}

/** Reads JSON with comments and trailing commas. All syntax errors are reported in one `JsonError`. */
export const jsonc = (text: string, path: string, filled: FilledText = asWritten(text)): unknown => {
  const errors: Array<ParseError> = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  if (errors.length === 0) return value
  const shown = concealSecrets(filled.written)
  const descriptions = errors.map(({ error, offset }) =>
    describe(shown, printParseErrorCode(error), filled.writtenOffset(offset)),
  )
  const message = ["", "--- JSONC Input ---", shown, "--- Errors ---", ...descriptions, "--- End ---"].join("\n")
  throw new JsonError({ path, message })
}

/** The keys that a closed object schema doesn't know. */
export const topLevelExtraKeys = (schema: Schema.Top, value: unknown): ReadonlyArray<string> => {
  const ast = SchemaAST.toEncoded(schema.ast)
  if (!SchemaAST.isObjects(ast) || ast.indexSignatures.length > 0) return []
  if (!Predicate.isObject(value)) return []
  const declared = new Set(ast.propertySignatures.map(({ name }) => name))
  return Object.keys(value).filter((key) => !declared.has(key))
}

const unrecognized = (keys: ReadonlyArray<string>): Issue => ({
  code: "unrecognized_keys",
  keys: [...keys],
  path: [],
  message: `Unrecognized key${keys.length > 1 ? "s" : ""}: ${keys.join(", ")}`,
})

const format = SchemaIssue.makeFormatterStandardSchemaV1()

const issuesOf = (failure: unknown, filled?: FilledText): ReadonlyArray<Issue> => {
  if (!Schema.isSchemaError(failure)) return [{ message: String(failure), path: [] }]
  const name = (key: unknown) => (filled && typeof key === "string" ? writtenKey(filled, key) : String(key))
  const issues = format(failure.issue).issues.map(({ message, path = [] }): Issue => ({
    message,
    path: path.map((step) => name(typeof step === "object" ? step.key : step)),
  }))
  // A key to which several schemas apply reports the same fault for each of them.
  return [...new Map(issues.map((issue) => [JSON.stringify(issue), issue])).values()]
}

/** Every issue, and the keys in the order of the value. */
export const decode = <S extends Schema.ConstraintDecoder<unknown>>(
  schema: S,
  value: unknown,
): Exit.Exit<S["Type"], Schema.SchemaError> =>
  Exit.map(Schema.decodeUnknownExit(schema)(value, { errors: "all" }), (decoded) => keepKeyOrder(value, decoded))

/** Checks and decodes a parsed value. What is wrong with it is reported in one `InvalidError` that names the source. */
export const schema = <S extends Schema.Top & Schema.ConstraintDecoder<unknown>>(
  schema: S,
  value: unknown,
  source: string,
  filled?: FilledText,
): S["Type"] => {
  const extra = topLevelExtraKeys(schema, value)
  if (extra.length > 0) {
    const keys = filled ? extra.map((key) => writtenKey(filled, key)) : extra
    throw new InvalidError({ path: source, issues: [unrecognized(keys)] })
  }
  const result = decode(schema, value)
  if (Exit.isSuccess(result)) return result.value
  const failure = Cause.squash(result.cause)
  // The failure itself names keys as they are, also those that came out of a reference.
  const hasReferences = filled !== undefined && filled.text !== filled.written
  throw new InvalidError({ path: source, issues: issuesOf(failure, filled) }, hasReferences ? {} : { cause: failure })
}
