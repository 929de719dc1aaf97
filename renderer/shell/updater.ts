import { createSignal } from "solid-js"
import type { UpdaterState, VanteloBridge } from "../bridge/VanteloBridge.ts"

const [updaterState, setUpdaterState] = createSignal<UpdaterState>({ status: "disabled" })

/** What the updater last told. */
export { updaterState }

export const followUpdater = (api: Pick<VanteloBridge, "updater">): void => {
  // No screen waits for it: without news it stays "disabled".
  api.updater.subscribe(setUpdaterState).catch(() => {})
}
