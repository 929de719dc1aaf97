/**
 * Describes the ways to reach a server, gives each connection a text key, and tells whether it is
 * built in or local. The key is branded, so plain strings have to pass through
 * ServerConnection.Key, which changes only their type.
 */
declare const key: unique symbol

/** How the engine's server is reached. */
export type ServerConnection =
  | { readonly type: "http"; readonly http: { readonly url: string } }
  | { readonly type: "sidecar"; readonly variant: "base" }
  | { readonly type: "sidecar"; readonly variant: "wsl"; readonly distro: string }
  | { readonly type: "ssh"; readonly host: string }

export declare namespace ServerConnection {
  type Key = string & { readonly [key]: "ServerConnection.Key" }
}

const keyOf = (connection: ServerConnection) => {
  if (connection.type === "http") return connection.http.url
  // The prefixes keep the kinds apart: an SSH host named "sidecar" gets "ssh:sidecar", not the key
  // of the base sidecar.
  if (connection.type === "ssh") return `ssh:${connection.host}`
  return connection.variant === "wsl" ? `wsl:${connection.distro}` : "sidecar"
}

const builtin = (connection: ServerConnection) => connection.type === "sidecar" && connection.variant === "base"

export const ServerConnection = {
  Key: (text: string) => text as ServerConnection.Key,
  key: (connection: ServerConnection) => ServerConnection.Key(keyOf(connection)),
  builtin,
  /** Whether its files are those of this machine. */
  local: (connection: ServerConnection | undefined): boolean => {
    // No connection is not local, and neither is one over SSH or to WSL.
    if (!connection) return false
    return builtin(connection) || (connection.type === "http" && isLocalHost(connection.http.url) === "local")
  },
}

export const isLocalHost = (url: string): "local" | undefined => {
  const [host] = url.replace(/^https?:\/\//, "").split(":")
  return host === "localhost" || host === "127.0.0.1" ? "local" : undefined
}
