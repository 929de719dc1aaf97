/** Makes layers of nodes, and fills what the engine's rooms leave open for others that they can't lean on. */
import * as Account from "../auth/Account.ts"
import * as ConfiguredAccount from "../config/Account.ts"
import * as DurableEvents from "../foundation/event/DurableEvents.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as RunnerExecution from "../loop/next/RunnerExecution.ts"
import * as InternalPlugins from "../plugin/InternalPlugins.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as ProviderLogins from "../provider/next/plugins/ProviderLogins.ts"
import * as SessionExecution from "../session/next/SessionExecution.ts"
import * as bootstrapInstance from "./bootstrapInstance.ts"
import { durableEvents } from "./durableEvents.ts"
import { internalPlugins } from "./internalPlugins.ts"
import { buildLocationServiceMap } from "./locationServiceMap.ts"
import { providerLogins } from "./providerLogins.ts"

const bindings: ReadonlyArray<LayerNode.Replacement> = [
  [ConfiguredAccount.node, Account.node],
  [DurableEvents.node, durableEvents],
  [InternalPlugins.node, internalPlugins],
  [InstanceStore.bootstrapNode, bootstrapInstance.node],
  [ProviderLogins.node, providerLogins],
  [SessionExecution.node, RunnerExecution.node],
]

/** Every service that `root` reaches. The caller's replacements go before those of the application. */
export const build = <ROut, E>(
  root: LayerNode.Node<ROut, E>,
  replacements: ReadonlyArray<LayerNode.Replacement> = [],
) => {
  const all = [...bindings, ...replacements]
  return LayerNode.compile(root, [[LocationServiceMap.node, buildLocationServiceMap(all)], ...all])
}
