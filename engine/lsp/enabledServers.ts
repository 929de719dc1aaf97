/** The language servers of a directory, as its configuration wants them. */
import type * as ConfigLSPV1 from "../config/document/ConfigLSPV1.ts"
import { spawn } from "./server/launch.ts"
import type { LSPServerDefinition } from "./server/LSPServer.ts"
import { instanceDirectory } from "./server/roots.ts"
import { servers as builtIn } from "./server/servers.ts"

type Entry = typeof ConfigLSPV1.Entry.Type
type Command = Exclude<Entry, { readonly disabled: true; readonly command?: never }>

const isCommand = (entry: Entry): entry is Command => !entry.disabled && "command" in entry

/** Keeps what the entry leaves open as it is for the server of this name. */
const withCommand = (id: string, { command, extensions, env, initialization }: Command): LSPServerDefinition => {
  const known = builtIn.find((server) => server.id === id)
  return {
    id,
    root: known?.root ?? instanceDirectory,
    extensions: extensions ?? known?.extensions ?? [],
    spawn: async (root) => {
      const [program = "", ...args] = command
      return { process: spawn(program, args, { cwd: root, env }), initialization }
    },
  }
}

/** Two serve the same files: the newer one only for those who want to try it. */
const isOffered = (withTy: boolean) => (server: LSPServerDefinition) => server.id !== (withTy ? "pyright" : "ty")

export const enabledServers = (
  config: typeof ConfigLSPV1.Info.Type | undefined,
  { experimentalLspTy }: { readonly experimentalLspTy: boolean },
): ReadonlyMap<string, LSPServerDefinition> => {
  if (!config) return new Map()
  const servers = new Map(builtIn.filter(isOffered(experimentalLspTy)).map((server) => [server.id, server]))
  if (config === true) return servers
  for (const [id, entry] of Object.entries(config))
    if (isCommand(entry)) servers.set(id, withCommand(id, entry))
    else servers.delete(id)
  return servers
}
