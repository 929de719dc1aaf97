/** The kinds of workspaces that plugins offer, each for the project in which the plugin runs. */
import { AsyncLocalStorage } from "node:async_hooks"
import { Context, Layer } from "effect"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import type { WorkspaceAdapter } from "./WorkspaceAdapter.ts"

export interface Offer {
  readonly adapter: WorkspaceAdapter
  /** Runs the adapter as a part of its plugin, whose errors end no engine. */
  readonly run: <A>(work: () => A) => A
}

export interface Interface {
  /** Takes the place of an earlier offer of that type. */
  readonly register: (projectID: string, type: string, adapter: WorkspaceAdapter) => void
  /** In the order in which they came. */
  readonly offersFor: (projectID: string) => ReadonlyMap<string, Offer>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/WorkspaceAdapters") {}

export const layer = Layer.sync(Service, () => {
  const projects = new Map<string, Map<string, Offer>>()
  const offersFor = (projectID: string) => projects.get(projectID) ?? new Map<string, Offer>()
  return {
    offersFor,
    register: (projectID, type, adapter) => {
      const offers = offersFor(projectID).set(type, { adapter, run: AsyncLocalStorage.snapshot() })
      projects.set(projectID, offers)
    },
  }
})

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
