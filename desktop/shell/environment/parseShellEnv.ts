export type Environment = Readonly<Record<string, string>>

/** Reads what `env -0` prints. A later variable takes the place of an earlier one of its name. */
export const parseShellEnv = (output: Uint8Array): Environment => {
  const assignments = new TextDecoder().decode(output).split("\0")
  const variables = assignments.flatMap((assignment) => {
    const end = assignment.indexOf("=")
    return end > 0 ? [[assignment.slice(0, end), assignment.slice(end + 1)] as const] : []
  })
  return Object.fromEntries(variables)
}
