import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import type * as EngineAccess from "./EngineAccess.ts"
import { withoutCircle } from "./pluginCode.ts"
import type { PluginInput } from "./PluginHooks.ts"

/** Stands for the server where none listens: clients want an address even if nothing travels there. */
const placeholder = "http://127.0.0.1:4096"

/** What the plugins of a directory are given. */
export const pluginInput = (
  { project, worktree, directory }: InstanceContext,
  server: EngineAccess.Server,
  warn: (message: string, facts: Readonly<Record<string, string>>) => void,
  /** How long each may take to start, in seconds. */
  patience: number,
): PluginInput => {
  const serverUrl = () => server.url() ?? new URL(placeholder)
  const headers = server.headers()
  return {
    client: server.createTessaretClient({
      baseUrl: serverUrl().href,
      directory,
      ...(headers && { headers }),
      fetch: withoutCircle(server.fetch, patience * 100),
    }),
    project,
    worktree,
    directory,
    // An offer that plugins may make to any engine. This one runs sessions in the project's own folders alone.
    experimental_workspace: { register: (type) => warn("workspaces of plugins are not supported", { type }) },
    get serverUrl() {
      return serverUrl()
    },
    $: undefined,
  }
}
