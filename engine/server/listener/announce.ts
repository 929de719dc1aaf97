/** Tells the local network by multicast DNS where a server listens. The server works without it, too. */
import { hostname as machineName } from "node:os"
import { Effect } from "effect"
import { isLoopback } from "../access/admit.ts"

export interface AnnounceOptions {
  readonly hostname: string
  readonly mdns?: boolean | undefined
  /** Under which name. */
  readonly mdnsDomain?: string | undefined
}

const usualDomain = "tessaret.local"
const patience = "1 second"

const publish = async (port: number, host: string, warn: (error: unknown) => void) => {
  const { default: Bonjour } = await import("bonjour-service")
  const announcer = new Bonjour({}, warn)
  // A network that refuses would otherwise end the process.
  announcer["server"].mdns.on("error", warn)
  const name = `tessaret-${machineName().split(".")[0]?.slice(0, 40)}-${port}`
  announcer.publish({ name, type: "http", port, host, txt: { path: "/" }, probe: false })
  return () => new Promise<void>((done) => announcer.unpublishAll(() => announcer.destroy(done)))
}

const nothing = { withdraw: Effect.void }

/** The announcement ends when it is withdrawn, at the latest with the scope. */
export const announce = Effect.fnUntraced(function* (options: AnnounceOptions, port: number) {
  const { hostname, mdns = false, mdnsDomain = usualDomain } = options
  if (!mdns) return nothing
  if (isLoopback(hostname)) {
    yield* Effect.logWarning("mDNS enabled but hostname is loopback; skipping mDNS publish")
    return nothing
  }
  const run = Effect.runForkWith(yield* Effect.context<never>())
  const warn = (error: unknown) => void run(Effect.logWarning("mDNS announcement failed", { error }))
  const unpublish = yield* Effect.promise(() => publish(port, mdnsDomain, warn).catch(warn))
  if (!unpublish) return nothing
  const withdraw = yield* Effect.cached(Effect.ignoreCause(Effect.timeoutOption(Effect.promise(unpublish), patience)))
  yield* Effect.addFinalizer(() => withdraw)
  return { withdraw }
})
