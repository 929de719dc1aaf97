/** Whether a request goes through a proxy, by the environment variables that everybody uses for it. */

const DEFAULT_PORTS: Readonly<Record<string, number>> = { ftp: 21, gopher: 70, http: 80, https: 443, ws: 80, wss: 443 }

const read = (name: string): string => process.env[name.toLowerCase()] || process.env[name.toUpperCase()] || ""

const withoutBrackets = (host: string) => host.replace(/^\[(.*)\]$/, "$1")

/** An address such as "::1" has colons of its own, and a port only after brackets. */
const parseEntry = (entry: string) => {
  const [, name = entry, port = "0"] = /^(\[.*\]|[^:]*):(\d+)$/.exec(entry) ?? []
  return { name: withoutBrackets(name), port: Number(port) }
}

const covers = (name: string, host: string) =>
  /^[.*]/.test(name) ? host.endsWith(name.replace(/^\*/, "")) : host === name

const shouldProxy = (host: string, port: number): boolean => {
  const exceptions = read("no_proxy").toLowerCase()
  if (exceptions === "*") return false
  const entries = exceptions.split(/[,\s]/).filter(Boolean).map(parseEntry)
  return !entries.some((entry) => (!entry.port || entry.port === port) && covers(entry.name, host))
}

/** The address of the proxy that is named for a scheme or for all of them. */
export const proxyOf = (scheme: string): string => read(`${scheme}_proxy`) || read("all_proxy")

/** HTTP clients leave every name for a SOCKS proxy to find. That is what the longer scheme asks for, which they don't know. */
export const withKnownScheme = (proxy: string): string => proxy.replace(/^socks5h:/i, "socks5:")

/** The proxy's address, or nothing for a direct connection. */
export const getProxyForUrl = (url: string | URL): string | undefined => {
  const target = typeof url === "string" ? URL.parse(url) : url
  if (!target) return undefined
  const scheme = target.protocol.slice(0, -1)
  const port = Number(target.port) || DEFAULT_PORTS[scheme] || 0
  if (!shouldProxy(withoutBrackets(target.hostname), port)) return undefined
  const proxy = proxyOf(scheme)
  if (!proxy) return undefined
  return proxy.includes("://") ? proxy : `${scheme}://${proxy}`
}
