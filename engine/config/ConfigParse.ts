/** From a text to a checked configuration, with errors that name the place. */
import { Cause, Exit, Predicate, Schema, SchemaAST, SchemaIssue } from "effect"
import { parse, type ParseError, printParseErrorCode } from "jsonc-parser"
import { isSecretName } from "../foundation/log/secrets.ts"
import { InvalidError, type Issue, JsonError } from "./ConfigErrorV1.ts"
import { asWritten, type FilledText, keyNamesOf } from "./FilledText.ts"
import { keepKeyOrder } from "./keepKeyOrder.ts"

const textUnderKey = /(?<="([^"\n]*)"\s*:\s*")(?:[^"\\\n]|\\.)+/g

/** Blots out the texts under keys that name a secret. Lines and columns stay where they are. */
const concealSecrets = (json: string): string =>
  json.replace(textUnderKey, (text: string, key: string) => (isSecretName(key) ? "*".repeat(text.length) : text))

/** A file of one endless line can have a fault in each character. */
const most = { errors: 100, quotedLine: 5000 }

const describe = (text: string, kind: string, offset: number): string => {
  const start = text.slice(0, offset).lastIndexOf("\n") + 1
  const line = text.slice(0, start).split("\n").length
  const column = offset - start + 1
  const [content = ""] = text.slice(start, start + most.quotedLine + 1).split(/\r?\n/, 1)
  const place = `${kind} at line ${line}, column ${column}`
  if (!content || content.length > most.quotedLine) return place
  const quoted = `   Line ${line}: `
  return `${place}\n${quoted}${content}\n${" ".repeat(quoted.length + column - 1)}^`
}

/** Reads JSON with comments and trailing commas. All syntax errors are reported in one `JsonError`. */
export const jsonc = (text: string, path: string, filled: FilledText = asWritten(text)): unknown => {
  const errors: Array<ParseError> = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  if (errors.length === 0) return value
  const shown = concealSecrets(filled.written)
  const descriptions = errors
    .slice(0, most.errors)
    .map(({ error, offset }) => describe(shown, printParseErrorCode(error), filled.writtenOffset(offset)))
  if (errors.length > most.errors) descriptions.push(`and ${errors.length - most.errors} more`)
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

/** Names the keys as the document writes them. One that is missing there is the schema's own. */
const pathNamer = (value: unknown, filled: FilledText) => {
  const nameOf = keyNamesOf(filled)
  return (path: ReadonlyArray<PropertyKey>): ReadonlyArray<string> => {
    let inside = value
    return path.map((key) => {
      const isWritten = Predicate.isObject(inside) && Object.hasOwn(inside, key)
      inside = (inside as Readonly<Record<PropertyKey, unknown>> | null | undefined)?.[key]
      return isWritten ? nameOf(String(key)) : String(key)
    })
  }
}

const issuesOf = (failure: unknown, value: unknown, filled: FilledText): ReadonlyArray<Issue> => {
  if (!Schema.isSchemaError(failure)) return [{ message: String(failure), path: [] }]
  const nameOf = pathNamer(value, filled)
  const issues = format(failure.issue).issues.map(({ message, path = [] }): Issue => ({
    message,
    path: nameOf(path.map((step) => (typeof step === "object" ? step.key : step))),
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
  filled = asWritten(""),
): S["Type"] => {
  const extra = topLevelExtraKeys(schema, value)
  if (extra.length > 0) {
    throw new InvalidError({ path: source, issues: [unrecognized(extra.map(keyNamesOf(filled)))] })
  }
  const result = decode(schema, value)
  if (Exit.isSuccess(result)) return result.value
  const failure = Cause.squash(result.cause)
  // The failure itself names keys as they are, also those that came out of a reference.
  const hasReferences = filled.text !== filled.written
  throw new InvalidError(
    { path: source, issues: issuesOf(failure, value, filled) },
    hasReferences ? {} : { cause: failure },
  )
}
