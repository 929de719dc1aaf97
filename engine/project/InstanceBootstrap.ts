/**
 * What happens once when a directory is opened. The services that take part lean on instances themselves, so that only
 * the application knows them all.
 */
import { Context, type Effect } from "effect"

export interface Interface {
  /** Runs in the new instance. When it fails, the directory isn't open. */
  readonly run: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/InstanceBootstrap") {}
