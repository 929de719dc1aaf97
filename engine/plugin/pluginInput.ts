import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import type * as EngineAccess from "./EngineAccess.ts"
import type { PluginInput } from "./PluginHooks.ts"

/** Stands for the server where none listens: clients want an address even if nothing travels there. */
const placeholder = "http://127.0.0.1:4096"

/** What the plugins of a directory are given. Without a listening server, their client speaks to it inside the process. */
export const pluginInput = (
  { project, worktree, directory }: InstanceContext,
  server: EngineAccess.Server,
  registerAdapter: EngineAccess.Interface["registerAdapter"],
): PluginInput => {
  const serverUrl = () => server.url() ?? new URL(placeholder)
  const headers = server.headers()
  return {
    client: server.createTessaretClient({
      baseUrl: serverUrl().href,
      directory,
      ...(headers && { headers }),
      ...(!server.url() && { fetch: server.fetch }),
    }),
    project,
    worktree,
    directory,
    experimental_workspace: { register: (type, adapter) => registerAdapter(project.id, type, adapter) },
    get serverUrl() {
      return serverUrl()
    },
    $: undefined,
  }
}
