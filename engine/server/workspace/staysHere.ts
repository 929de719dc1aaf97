/** Which requests this engine answers itself, although they name a workspace of another engine. */

interface Rule {
  readonly method?: string
  /** A route, and all below it. */
  readonly path: string
  readonly staysHere: boolean
}

/** The first one that fits decides. All others go on to the workspace. */
const rules: ReadonlyArray<Rule> = [
  { path: "/experimental/workspace", staysHere: true },
  { path: "/sync", staysHere: true },
  // Only the engine that does the work knows these.
  { path: "/session/status", staysHere: false },
  { path: "/session/:sessionID/todo", staysHere: false },
  { path: "/session/:sessionID/diff", staysHere: false },
  // The copies are here, also while the other engine isn't there.
  { method: "GET", path: "/session", staysHere: true },
]

/** The path is that of the route, with the names of its parameters. */
export const isLocalWorkspaceRoute = (method: string, path: string): boolean => {
  const rule = rules.find(
    (rule) => (rule.method ?? method) === method && (path === rule.path || path.startsWith(`${rule.path}/`)),
  )
  return rule?.staysHere ?? false
}
