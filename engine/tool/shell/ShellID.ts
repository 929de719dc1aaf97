/** Kinds of shells, as far as commands for them differ. */
export type Kind = "bash" | "pwsh" | "powershell" | "cmd"

/** The tool's name, whatever the shell is, and that of its permission. */
export const ToolID = "bash"

const kinds: ReadonlySet<string> = new Set<Kind>(["bash", "pwsh", "powershell", "cmd"])

/** Every other shell counts as "bash". */
export const toKind = (name: string): Kind => (kinds.has(name) ? (name as Kind) : "bash")

const displayNames: Partial<Record<string, string>> = {
  pwsh: "PowerShell (7+)",
  powershell: "Windows PowerShell (5.1)",
  cmd: "cmd.exe",
}

export const displayName = (name: string): string => displayNames[name] ?? name
