/** The logins of the newer generation. They lean on this room, so that the application lists them. */
import { Context } from "effect"
import { unbound } from "../../../foundation/service/LayerNode.ts"
import { tags } from "../../../foundation/service/Node.ts"
import type { FromElsewhere } from "./providerPlugins.ts"

export type Interface = NonNullable<FromElsewhere["logins"]>

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/ProviderLogins") {}

export const node = unbound(Service, tags.values.global)
