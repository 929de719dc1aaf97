import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import type * as EngineAccess from "./EngineAccess.ts"
import { withoutCircle } from "./pluginCode.ts"
import type { PluginInput } from "./PluginHooks.ts"
import type * as WorkspaceAdapters from "./WorkspaceAdapters.ts"

/** Stands for the server where none listens: clients want an address even if nothing travels there. */
const placeholder = "http://127.0.0.1:4096"

/** What the plugins of a directory are given. */
export const pluginInput = (
  { project, worktree, directory }: InstanceContext,
  server: EngineAccess.Server,
  { register }: WorkspaceAdapters.Interface,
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
    experimental_workspace: { register: (type, adapter) => register(project.id, type, adapter) },
    get serverUrl() {
      return serverUrl()
    },
    $: undefined,
  }
}
