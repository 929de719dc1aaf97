import * as Hash from "../foundation/lock/Hash.ts"

const hostAndPath = (address: string): readonly [host: string, path: string] | undefined => {
  const url = URL.parse(address)
  if (url) return url.protocol === "file:" ? undefined : [url.hostname, url.pathname]
  const [, , host, path] = /^([^@/:]+@)?([^/:]+):(.+)$/.exec(address) ?? []
  return host === undefined || path === undefined ? undefined : [host, path]
}

/** What remains of a remote's address when user, protocol and port are gone, so that all ways to one repository agree. */
const normalized = (address: string): string | undefined => {
  const [host = "", path = ""] = hostAndPath(address.trim()) ?? []
  const name = path
    .replace(/^\/+/, "")
    .replace(/\.git\/?$/, "")
    .replace(/\/+$/, "")
  return host && name && `${host.toLowerCase()}/${name}`
}

/** The identifier of the project whose repository has this remote; nothing for a remote on this machine. */
export const remoteIdentifier = (address: string): string | undefined => {
  const remote = normalized(address)
  return remote ? Hash.fast(`git-remote:${remote}`) : undefined
}
