/**
 * Where a line's commands begin, read by the shell's own rules of quoting. The grammar takes some of them for text: those
 * behind a heredoc's name, and substitutions in heredocs and in the defaults of variables. No command is lost here; a line
 * that the shell would refuse may have some too many.
 */
import { Refusal } from "../Refusal.ts"

/** What shells read in different ways. */
interface Dialect {
  /** Without `[[ ]]`, `(( ))`, `$''` and `&>`. */
  readonly isPlain: boolean
  /** Whether a single quote is only a character in `"${x:-'}"`. */
  readonly hasLiteralQuotes: boolean
  /** Whether heredocs lose their texts between `((` and `) )`, and what stands there is run. */
  readonly losesHeredocs: boolean
}

const bash: Dialect = { isPlain: false, hasLiteralQuotes: false, losesHeredocs: false }
const newerBash: Dialect = { ...bash, losesHeredocs: true }
const plain: Dialect = { isPlain: true, hasLiteralQuotes: true, losesHeredocs: false }

/** Several shells are called `sh`, and bash is one of them. */
const dialects: Readonly<Record<string, ReadonlyArray<Dialect>>> = {
  bash: [bash, newerBash],
  sh: [bash, newerBash, plain],
  dash: [bash, plain],
  ash: [bash, plain],
}

/** No line that somebody means has more parentheses in one another, and each level costs a look at the rest. */
const deepest = 200
const tooDeep = new Refusal({ message: "The command is nested too deeply to be checked" })

interface Heredoc {
  readonly name: string
  readonly isLiteral: boolean
  readonly isIndented: boolean
}

/** Commands up to a closing character. */
interface List {
  /** Where the current command begins: with its name, or with a redirection if it has none. */
  name: number | undefined
  redirection: number | undefined
  /** Whether the next word is where a redirection leads. */
  isTarget: boolean
  /** Whether the words of the statement are values, as those behind `for x in`. */
  isValues: boolean
  /** How many `case` are open. */
  cases: number
}

/** A part of the line, and where in it each character stands. */
interface Passage {
  readonly text: string
  readonly placeOf: (index: number) => number
}

const blanks = /(?:[ \t\r]|\\\n)+/y
const comment = /#[^\n]*/y
const redirection = /<<<|<<-?|<>|<&|>>|>\||>&|&>>?|<|>/y
const separator = /;;&?|;&|[;&|]/y
const assignment = /^[A-Za-z_]\w*(?:\[.*\])?\+?=/s
const array = /^[A-Za-z_]\w*(?:\[.*\])?\+?=$/s
const variable = /^[A-Za-z_]\w*$/
/** A variable's place or value, of which bash may evaluate also what stands in single quotes. */
const evaluated = /^['"]?[A-Za-z_]\w*(?:\[|\+?=)/
/** Behind some operators single quotes mean something also within double ones. */
const parameter = /[!#]?(?:\w+|[@*#?$!-])(?=(?:\[[^\]]*\])?([#%/^,]?))/y

const openers = new Set("if then else elif fi while until do done { } ! coproc".split(" "))

const withoutQuotes = (word: string) =>
  word.replace(
    /\\\n|\$?'([^']*)'|\$?"((?:\\.|[^"\\])*)"|\\(.)/gs,
    (_, single?: string, double?: string, escaped?: string) =>
      single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? "",
  )

const joinLines = (text: string) => text.replace(/\\(.)/gs, (pair, next: string) => (next === "\n" ? "" : pair))

class ShellReader {
  private at = 0
  /** How many parentheses are open. */
  private depth = 0
  /** How many `$(` are open: their end ends a heredoc too. */
  private substitutions = 0
  private readonly heredocs: Array<Heredoc> = []
  /** Where `((` opens two subshells instead of arithmetic. */
  private readonly subshells = new Set<number>()
  /** How far the last of them reaches. */
  private subshellEnd = 0
  private readonly text: string
  private readonly placeOf: Passage["placeOf"]
  private readonly found: Map<number, string>
  private readonly dialect: Dialect

  constructor({ text, placeOf }: Passage, found: Map<number, string>, dialect: Dialect) {
    this.dialect = dialect
    this.text = text
    this.placeOf = placeOf
    this.found = found
  }

  private get next(): string {
    return this.text[this.at] ?? ""
  }

  private sees(text: string): boolean {
    return this.text.startsWith(text, this.at)
  }

  private take(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = this.at
    const match = pattern.exec(this.text)
    this.at += match?.[0].length ?? 0
    return match
  }

  private within(start: number, end: number): ShellReader {
    const passage = { text: this.text.slice(start, end), placeOf: (index: number) => this.placeOf(start + index) }
    return new ShellReader(passage, this.found, this.dialect)
  }

  readList(closing = ""): void {
    if (closing === ")") this.depth++
    if (this.depth > deepest) throw tooDeep
    const list: List = { name: undefined, redirection: undefined, isTarget: false, isValues: false, cases: 0 }
    for (this.take(blanks); this.next; this.take(blanks)) {
      const isBetween = list.name === undefined && !list.isValues
      if (this.next === closing && (closing === ")" || isBetween)) break
      if (!this.readOperator(list)) this.readArgument(list)
    }
    this.endCommand(list)
    if (closing === ")") this.depth--
    this.at++
  }

  private endCommand(list: List): void {
    const start = list.name ?? list.redirection
    if (start !== undefined) this.found.set(this.placeOf(start), this.text.slice(start, this.at).trim())
    Object.assign(list, { name: undefined, redirection: undefined, isTarget: false, isValues: false })
  }

  private readOperator(list: List): boolean {
    if (this.next === "#") {
      this.endCommand(list)
      return this.readComment()
    }
    if (this.sees("<(") || this.sees(">(")) return false
    if ("<>".includes(this.next) || (this.sees("&>") && !this.dialect.isPlain)) return this.readRedirection(list)
    if (!"\n;&|()".includes(this.next)) return false
    if (this.take(/\(\s*\)/y)) list.name = undefined
    this.endCommand(list)
    if ((!this.dialect.isPlain && this.readArithmetic()) || this.readLineEnd()) return true
    if (this.take(/\(/y)) this.readList(")")
    else if (/^;[;&]/.test((this.take(separator) ?? this.take(/\)/y))?.[0] ?? "") && list.cases > 0) this.readCase(list)
    return true
  }

  private readRedirection(list: List): boolean {
    list.redirection ??= this.at
    const operator = this.take(redirection)?.[0] ?? ""
    list.isTarget = !/^<<-?$/.test(operator)
    if (list.isTarget) return true
    this.take(blanks)
    const word = joinLines(this.readWord())
    if (word === "") return true
    this.heredocs.push({
      name: withoutQuotes(word),
      isLiteral: /['"\\]/.test(word),
      isIndented: operator === "<<-",
    })
    return true
  }

  private readArgument(list: List): void {
    const start = this.at
    const isFirst = list.name === undefined && !list.isValues && !list.isTarget
    if (isFirst && this.take(/!(?=\()/y)) return
    const word = this.readWord(isFirst)
    const isDescriptor = /^(?:\d+|\{\w+\})$/.test(word) && "<>".includes(this.next || " ")
    if (isFirst && isDescriptor) list.redirection ??= start
    const isKeyword = () => list.redirection === undefined && this.readKeyword(word, list)
    if (isFirst && !isDescriptor && !assignment.test(word) && !isKeyword()) list.name = start
    list.isTarget = false
    if (this.at === start) this.at++
  }

  /** What comes before a command, or in place of one. */
  private readKeyword(word: string, list: List): boolean {
    if (openers.has(word)) return true
    if (word === "time") return this.take(/(?:[ \t]+-p)?(?:[ \t]+--)?(?=\s)/y) !== null
    if (word === "function") this.readWordAfterSpace()
    else if (word === "for" || word === "select") this.readLoopHead(list)
    else if (word === "[[" && !this.dialect.isPlain) this.readValues("]]")
    else if (word === "esac") list.cases--
    else if (word === "case") {
      this.readWordAfterSpace()
      this.readWordAfterSpace()
      list.cases++
      this.readCase(list)
    } else return false
    return true
  }

  private readWordAfterSpace(): void {
    this.skipSpace()
    this.readWord()
  }

  private readLoopHead(list: List): void {
    this.skipSpace()
    if (this.readArithmetic()) return
    this.readWord()
    this.skipSpace()
    list.isValues = this.take(/in(?=\s)/y) !== null
  }

  /** The patterns of the next case, or the end of all. */
  private readCase(list: List): void {
    this.skipSpace()
    if (this.take(/esac(?![^\s;&|<>()])/y)) list.cases--
    else {
      this.take(/\(/y)
      this.readValues(")")
    }
  }

  private readValues(closing: string): void {
    for (this.skipSpace(); this.next && !this.sees(closing); this.skipSpace()) {
      const start = this.at
      if (this.take(/\(/y)) this.readValues(")")
      else if (this.readWord() === "") this.at = start + 1
    }
    this.at += closing.length
  }

  /** Within some parentheses a comment ends where they are closed. */
  private readComment(): boolean {
    const [text = ""] = this.take(comment) ?? []
    const end = text.indexOf(")") + 1
    if (end > 0 && this.depth > 0) this.within(this.at - text.length + end, this.at).readList()
    return text !== ""
  }

  private skipSpace(): void {
    while (this.take(blanks) || this.readComment() || this.readLineEnd());
  }

  /** The texts whose names stand in the line follow it. */
  private readLineEnd(): boolean {
    if (!this.take(/\n/y)) return false
    const heredocs = this.heredocs.splice(0)
    if (this.dialect.losesHeredocs && this.at < this.subshellEnd) return true
    for (const heredoc of heredocs) this.readHeredoc(heredoc)
    return true
  }

  private readHeredoc({ name, isLiteral, isIndented }: Heredoc): void {
    const start = this.at
    let end = start
    while (this.next) {
      end = this.at
      const line = this.take(isLiteral ? /[^\n]*\n?/y : /(?:[^\n\\]|\\[^]?)*\n?/y)?.[0] ?? ""
      const joined = (isLiteral ? line : joinLines(line)).replace(isIndented ? /^\t+/ : "", "")
      if (joined.replace(/\n$/, "") === name) break
      const isClosed = this.substitutions > 0 && name !== "" && joined.startsWith(`${name})`)
      if (isClosed) this.at = end + line.indexOf(")")
      if (isClosed) break
      end = this.at
    }
    if (!isLiteral) this.within(start, end).readText("")
  }

  /** Up to where a word ends; what is substituted in it is read too. */
  private readWord(isFirst = false): string {
    const start = this.at
    while (this.next) {
      const before = this.text.slice(start, this.at)
      if (this.take(before === "" ? /[<>=]\(/y : /[<>]\(/y)) this.readList(")")
      else if (isFirst && !this.dialect.isPlain && variable.test(before) && this.take(/\[/y)) this.readText("]")
      else if (/[\s;&|<>)]/.test(this.next)) break
      else if (this.next === "(") {
        if (!this.readParentheses(before)) break
      } else {
        const quote = this.at
        if (!this.readSingleQuoted()) this.readCharacter(false)
        else if (evaluated.test(this.text.slice(start, this.at))) this.within(quote + 1, this.at - 1).readText("")
      }
    }
    return this.text.slice(start, this.at)
  }

  private readSingleQuoted(): boolean {
    return this.take(this.dialect.isPlain ? /'[^']*'?/y : /\$'(?:\\[^]|[^\\'])*'?|'[^']*'?/y) !== null
  }

  /** Those of an array, or of a pattern such as `!(a|b)`. */
  private readParentheses(before: string): boolean {
    const isArray = array.test(before)
    if (!isArray && !/[?*+@!]$/.test(before)) return false
    this.at++
    if (isArray) this.readArray()
    else this.readText(")", true)
    return true
  }

  /** After a mistake in it, bash goes on with the next line. */
  private readArray(): void {
    for (this.skipSpace(); this.next && this.readWord() !== ""; this.skipSpace());
    if (this.take(/\)/y)) return
    this.heredocs.length = 0
    const start = this.at
    this.take(/[^\n]*/y)
    this.within(start, this.at).readList()
  }

  /** Text in which only substitutions mean something, up to the closing character that has no opening one. */
  private readText(closing: string, isPattern = false): void {
    const opening = { ")": "(", "]": "[" }[closing]
    for (let depth = 0; this.next && (depth > 0 || this.next !== closing);) {
      if (this.next === opening) depth++
      if (this.next === closing) depth--
      const start = this.at
      if (closing !== "" && this.take(/'[^']*'/y)) this.within(start + 1, this.at - 1).readText("")
      else if (closing !== "" && this.next === '"') this.readQuoted()
      else if (isPattern && this.take(/[<>]\(/y)) this.readList(")")
      else this.readCharacter(true)
    }
    this.at++
  }

  private readCharacter(isQuoted: boolean): void {
    if (this.next === "\\") this.at += 2
    else if (this.next === "`") this.readBackticks(isQuoted)
    else if (this.next === "$") this.readSubstitution(isQuoted)
    else if (this.next === '"' && !isQuoted) this.readQuoted()
    else this.at++
  }

  private readQuoted(): void {
    this.at++
    while (this.next && this.next !== '"') this.readCharacter(true)
    this.at++
  }

  private readSubstitution(isQuoted: boolean): void {
    this.at++
    if (this.readArithmetic()) return
    if (this.take(/\(/y)) this.readCommands()
    else if (this.take(/\{(?=[\s|(])\|?/y)) this.readList("}")
    else if (this.take(/\{/y)) this.readParameter(isQuoted)
    else if (!this.dialect.isPlain && this.take(/\[/y)) this.readText("]")
  }

  /** Those of `$(…)`. Plain shells don't look behind it for the texts of its heredocs. */
  private readCommands(): void {
    const pending = this.heredocs.length
    this.substitutions++
    this.readList(")")
    this.substitutions--
    if (this.dialect.isPlain) this.heredocs.splice(pending)
  }

  private readParameter(isQuoted: boolean): void {
    const name = this.take(parameter)
    if (name && this.take(/\[/y)) this.readText("]")
    const operator = name?.[1] ?? ""
    while (this.next && this.next !== "}") {
      const start = this.at
      if ((!isQuoted || !this.dialect.hasLiteralQuotes || operator !== "") && this.readSingleQuoted()) {
        if (isQuoted) this.within(start + 1, this.at - 1).readText("")
      } else if (this.next === '"') this.readQuoted()
      else if (!isQuoted && this.take(/[<>]\(/y)) this.readList(")")
      else this.readCharacter(isQuoted)
    }
    this.at++
  }

  private readArithmetic(): boolean {
    const start = this.at
    if (!this.sees("((") || this.subshells.has(start)) return false
    this.at += 2
    this.readText(")")
    if (this.take(/\)/y)) return true
    this.subshells.add(start)
    this.subshellEnd = Math.max(this.subshellEnd, this.at)
    this.at = start
    return false
  }

  /** Some backslashes are taken away before the shell reads what is left. */
  private readBackticks(isQuoted: boolean): void {
    const special = isQuoted ? '$`\\"' : "$`\\"
    const kept: Array<number> = []
    for (this.at++; this.next && this.next !== "`"; this.at++) {
      if (this.next === "\\" && special.includes(this.text[this.at + 1] ?? " ")) this.at++
      kept.push(this.at)
    }
    this.at++
    const text = kept.map((index) => this.text[index]).join("")
    new ShellReader(
      { text, placeOf: (index) => this.placeOf(kept[index] ?? this.at) },
      this.found,
      this.dialect,
    ).readList()
  }
}

/** The text of each command by the place of its name, or of its redirection if it has none. */
export const simpleCommands = (line: string, shell: string): ReadonlyMap<number, string> => {
  const found = new Map<number, string>()
  try {
    for (const dialect of dialects[shell] ?? [bash, { ...bash, hasLiteralQuotes: true }])
      new ShellReader({ text: line, placeOf: (index) => index }, found, dialect).readList()
  } catch (error) {
    throw error instanceof RangeError ? tooDeep : error
  }
  return found
}
