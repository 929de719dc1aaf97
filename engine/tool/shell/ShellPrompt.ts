/** How the shell tool describes itself to models: each kind of shell has its own advice. */
import { Schema } from "effect"
import { Path } from "../../foundation/environment/Global.ts"
import { PositiveInt } from "../../foundation/wholeNumbers.ts"
import { text } from "../../prompt/text.ts"
import type { Limits } from "../Truncate.ts"
import { displayName, type Kind, toKind } from "./ShellID.ts"

export const parameterSchema = () =>
  Schema.Struct({
    command: Schema.String.annotate({ description: "The command to execute" }),
    timeout: Schema.optional(PositiveInt.annotate({ description: "Optional timeout in milliseconds" })),
    workdir: Schema.optional(
      Schema.String.annotate({
        description:
          "The working directory to run the command in. Defaults to the current directory, from which relative paths are resolved. Use this instead of 'cd' commands.",
      }),
    ),
  })

export const Parameters = parameterSchema()

/** Values may contain what looks like a placeholder: they are taken as they are. */
const fill = (template: string, values: Readonly<Record<string, string | number>>): string =>
  template.replace(/\$\{(\w+)\}/g, (_, key: string) => {
    const value = values[key]
    if (value === undefined) throw new Error(`Missing shell prompt value: ${key}`)
    return String(value)
  })

const gitChain = `use a single call and chain them with "&&", such as \`git add . && git commit -m "message" && git push\``

/** What differs between shells that share a text. */
const advice: Record<Kind, Readonly<Record<string, string>>> = {
  bash: {
    chain: `When commands depend on each other, ${gitChain}. Run what must come first before the rest: mkdir before cp, git add before git commit.`,
  },
  pwsh: {
    operators: "The pipeline chain operators `&&` and `||` work.",
    chain: `When commands depend on each other, ${gitChain}. Run what must come first before the rest: New-Item before Copy-Item, git add before git commit.`,
    changing: `Set-Location "project\${sep}src" && pytest tests`,
  },
  powershell: {
    operators: "Chain dependent commands with `cmd1; if ($?) { cmd2 }`.",
    chain:
      "When commands depend on each other, do NOT use `&&`, which this shell lacks. Chain them with `cmd1; if ($?) { cmd2 }`.",
    changing: `Set-Location "project\${sep}src"; if ($?) { pytest tests }`,
  },
  cmd: {
    chain: `When commands depend on each other, use a single call and chain them with "&&", such as \`mkdir out && dir out\`.`,
  },
}

const commandTexts: Record<Kind, string> = { bash: "bash", pwsh: "powershell", powershell: "powershell", cmd: "cmd" }

const commandSection = (kind: Kind, platform: string, { maxLines, maxBytes }: Limits, timeout: number) => {
  const sep = platform === "win32" ? "\\" : "/"
  const { changing = "", ...own } = advice[kind]
  const values = { name: displayName(kind), sep, maxLines, maxBytes, timeout }
  return fill(text(`tools/shell/${commandTexts[kind]}`), { ...own, ...values, changing: fill(changing, { sep }) })
}

const intro = (kind: Kind) =>
  kind === "bash"
    ? "Executes a given bash command in a persistent shell session with optional timeout, ensuring proper handling and security measures."
    : `Executes a given ${displayName(kind)} command with optional timeout, ensuring proper handling and security measures.`

const workdirSection = (kind: Kind) => {
  const pattern = kind === "bash" ? " Do NOT use `cd <directory> && <command>`." : ""
  return `Commands run in the current working directory by default. Use the \`workdir\` parameter to run one in another directory, and do not change directories inside the command.${pattern}`
}

/** `platform` is the name that Node has for the operating system. */
export const render = (name: string, platform: string, limits: Limits, defaultTimeoutMs: number) => {
  const kind = toKind(name)
  const description = fill(text("tools/shell/shell"), {
    intro: intro(kind),
    os: platform,
    shell: name,
    workdirSection: workdirSection(kind),
    tmp: Path.tmp,
    commandSection: commandSection(kind, platform, limits, defaultTimeoutMs),
  })
  return { description, parameters: parameterSchema() }
}
