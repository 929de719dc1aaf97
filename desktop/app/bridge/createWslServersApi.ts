/*
 * Turns member calls into invokes of channels that share the prefix `wsl-servers-`, each with at
 * most one value. `subscribe` doesn't share anything between callers: each call adds its own
 * listener and sends its own request.
 */
import type { BridgeHost, Unsubscribe } from "../../host/Host.ts"

/** Engines in distributions of WSL. States come as the main process sends them. */
export const createWslServersApi = ({ invoke, on }: Pick<BridgeHost, "invoke" | "on">) => {
  // `ask("add")` gives a function that invokes `wsl-servers-add` and hands back its promise.
  const ask = (name: string) => (value?: unknown) => invoke(`wsl-servers-${name}`, value)
  return {
    getState: ask("get-state"),
    subscribe(listener: (event: any) => void): Unsubscribe {
      const stopListening = on("wsl-servers-event", listener)
      const leave = () => void ask("unsubscribe")().catch(() => {})
      // The listener is in place by now, so an event sent in answer to this request isn't missed.
      ask("subscribe")().catch(() => {})
      return () => {
        stopListening()
        leave()
      }
    },
    probeRuntime: ask("probe-runtime"),
    refreshDistros: ask("refresh-distros"),
    installWsl: ask("install-wsl"),
    installDistro: ask("install-distro"),
    probeAddable: ask("probe-addable"),
    installTessaret: ask("install-tessaret"),
    openTerminal: ask("open-terminal"),
    addServer: ask("add"),
    removeServer: ask("remove"),
    startServer: ask("start"),
  }
}
