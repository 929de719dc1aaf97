/** A theme as TextMate grammars use it: the rule that stands later wins. */
export interface SyntaxTheme {
  readonly name: string
  readonly bg: string
  readonly fg: string
  readonly colors: Readonly<Record<string, string>>
  readonly tokenColors: readonly TokenRule[]
  readonly semanticTokenColors: Readonly<Record<string, string>>
}

interface TokenRule {
  readonly scope: readonly string[]
  readonly settings: { readonly foreground?: string; readonly fontStyle?: FontStyle }
}

type FontStyle = "bold" | "italic" | "underline"

const color = (variable: string) => `var(--${variable})`

const rule = (scope: readonly string[], variable?: string, fontStyle?: FontStyle): TokenRule => ({
  scope,
  settings: { ...(variable && { foreground: color(variable) }), ...(fontStyle && { fontStyle }) },
})

const tokenColors = [
  rule(["comment", "punctuation.definition.comment", "string.comment"], "syntax-comment"),
  rule(["entity.other.attribute-name"], "syntax-property"),
  rule(
    ["constant", "entity.name.constant", "variable.other.constant", "variable.language", "entity"],
    "syntax-constant",
  ),
  rule(["entity.name", "meta.export.default", "meta.definition.variable"], "syntax-type"),
  rule(["meta.object.member"], "syntax-primitive"),
  rule(
    [
      "variable.parameter.function",
      "meta.jsx.children",
      "meta.block",
      "meta.tag.attributes",
      "entity.name.constant",
      "meta.embedded.expression",
      "meta.template.expression",
      "string.other.begin.yaml",
      "string.other.end.yaml",
    ],
    "syntax-punctuation",
  ),
  rule(["entity.name.function", "support.type.primitive"], "syntax-primitive"),
  rule(["support.class.component"], "syntax-type"),
  rule(["keyword"], "syntax-keyword"),
  rule(
    [
      "keyword.operator",
      "storage.type.function.arrow",
      "punctuation.separator.key-value.css",
      "entity.name.tag.yaml",
      "punctuation.separator.key-value.mapping.yaml",
    ],
    "syntax-operator",
  ),
  rule(["storage", "storage.type"], "syntax-keyword"),
  rule(["storage.modifier.package", "storage.modifier.import", "storage.type.java"], "syntax-primitive"),
  rule(
    ["string", "punctuation.definition.string", "string punctuation.section.embedded source", "entity.name.tag"],
    "syntax-string",
  ),
  rule(["support"], "syntax-primitive"),
  rule(["support.type.object.module", "variable.other.object", "support.type.property-name.css"], "syntax-object"),
  rule(["meta.property-name"], "syntax-property"),
  rule(["variable"], "syntax-variable"),
  rule(["variable.other"], "syntax-variable"),
  rule(
    [
      "invalid.broken",
      "invalid.illegal",
      "invalid.unimplemented",
      "invalid.deprecated",
      "message.error",
      "markup.deleted",
      "meta.diff.header.from-file",
      "punctuation.definition.deleted",
      "brackethighlighter.unmatched",
      "token.error-token",
    ],
    "syntax-critical",
  ),
  rule(["carriage-return"], "syntax-keyword"),
  rule(["string source"], "syntax-variable"),
  rule(["string variable"], "syntax-constant"),
  rule(
    [
      "source.regexp",
      "string.regexp",
      "string.regexp.character-class",
      "string.regexp constant.character.escape",
      "string.regexp source.ruby.embedded",
      "string.regexp string.regexp.arbitrary-repitition",
    ],
    "syntax-regexp",
  ),
  rule(["support.constant"], "syntax-primitive"),
  rule(["support.variable"], "syntax-variable"),
  rule(["meta.module-reference"], "syntax-info"),
  rule(["punctuation.definition.list.begin.markdown"], "syntax-punctuation"),
  rule(["markup.heading", "markup.heading entity.name"], "syntax-info", "bold"),
  rule(["markup.quote"], "syntax-info"),
  rule(["markup.italic"], undefined, "italic"),
  rule(["markup.bold"], "text-strong", "bold"),
  rule(
    [
      "markup.raw",
      "markup.inserted",
      "meta.diff.header.to-file",
      "punctuation.definition.inserted",
      "markup.changed",
      "punctuation.definition.changed",
      "markup.ignored",
      "markup.untracked",
    ],
    "text-base",
  ),
  rule(["meta.diff.range"], "syntax-unknown", "bold"),
  rule(["meta.diff.header"], "syntax-unknown"),
  rule(["meta.separator"], "syntax-unknown", "bold"),
  rule(["meta.output"], "syntax-unknown"),
  rule(["meta.export.default"], "syntax-unknown"),
  rule(
    [
      "brackethighlighter.tag",
      "brackethighlighter.curly",
      "brackethighlighter.round",
      "brackethighlighter.square",
      "brackethighlighter.angle",
      "brackethighlighter.quote",
    ],
    "syntax-unknown",
  ),
  rule(["constant.other.reference.link", "string.other.link"], "syntax-unknown", "underline"),
  rule(["token.info-token"], "syntax-info"),
  rule(["token.warn-token"], "syntax-warning"),
  rule(["token.debug-token"], "syntax-info"),
]

const semanticTokenColors = {
  comment: color("syntax-comment"),
  string: color("syntax-string"),
  number: color("syntax-constant"),
  regexp: color("syntax-regexp"),
  keyword: color("syntax-keyword"),
  variable: color("syntax-variable"),
  parameter: color("syntax-variable"),
  "variable.constant": color("syntax-constant"),
  property: color("syntax-property"),
  function: color("syntax-primitive"),
  method: color("syntax-primitive"),
  type: color("syntax-type"),
  class: color("syntax-type"),
  namespace: color("syntax-type"),
  enumMember: color("syntax-primitive"),
  "variable.defaultLibrary": color("syntax-unknown"),
}

/**
 * Colours of highlighted code. Each is a variable of the page's style, so code that is already on screen follows a
 * change between light and dark.
 */
export const TessaretTheme: SyntaxTheme = {
  name: "Tessaret",
  bg: color("color-background-stronger"),
  fg: color("text-base"),
  colors: {
    "editor.background": color("color-background-stronger"),
    "editor.foreground": color("text-base"),
    "gitDecoration.addedResourceForeground": color("syntax-diff-add"),
    "gitDecoration.deletedResourceForeground": color("syntax-diff-delete"),
    "gitDecoration.modifiedResourceForeground": color("syntax-diff-unknown"),
  },
  tokenColors,
  semanticTokenColors,
}

let registered = false

/** Makes the theme known to a highlighter under its name, once for the page. */
export const registerTessaretTheme = (register: (name: string, load: () => Promise<SyntaxTheme>) => void): void => {
  if (registered) return
  registered = true
  register(TessaretTheme.name, () => Promise.resolve(TessaretTheme))
}
