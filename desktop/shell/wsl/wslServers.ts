/** The servers that the user has registered, one for each distribution, as the settings keep them. */
import { getStore } from "../settings/getStore.ts"
import { WSL_SERVERS_KEY } from "../settings/settingsKeys.ts"

export interface WslServer {
  readonly id: string
  readonly distro: string
}

export const wslServerIdForDistro = (distro: string): string => `wsl:${distro}`

/** Whatever isn't a server is left out. */
export const readPersistedServers = (): readonly WslServer[] => {
  const { servers } = (getStore().get(WSL_SERVERS_KEY) ?? {}) as { readonly servers?: unknown }
  return Array.isArray(servers) ? servers.flatMap(normalizePersistedServer) : []
}

const isText = (value: unknown): value is string => typeof value === "string" && value !== ""

const normalizePersistedServer = (record: unknown): WslServer | [] => {
  const { id, distro } = (record ?? {}) as Readonly<Record<string, unknown>>
  return isText(distro) ? { id: isText(id) ? id : wslServerIdForDistro(distro), distro } : []
}

export const writePersistedServers = (servers: readonly WslServer[]): void =>
  getStore().set(WSL_SERVERS_KEY, { servers })
