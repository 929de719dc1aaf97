import { nativeT } from "../../shell/texts/nativeT.ts"
import { handle } from "../../shell/windows/trustedChannels.ts"
import type { WslServersController } from "../../shell/wsl/createWslServersController.ts"
import { initialState, type WslState } from "../../shell/wsl/WslState.ts"
import { registerSubscription } from "./registerSubscription.ts"

type Action = (controller: WslServersController, value: unknown) => unknown

/** What a page may have done, each on a channel of its own. */
const actions: Readonly<Record<string, Action>> = {
  "probe-runtime": (wsl) => wsl.probeRuntime(),
  "refresh-distros": (wsl) => wsl.refreshDistros(),
  "install-wsl": (wsl) => wsl.installWsl(),
  "install-distro": (wsl, distro) => wsl.installDistro(requireWslIpcString("distro", distro)),
  "probe-addable": (wsl, distros) => wsl.probeAddable(requireWslIpcStrings("distro", distros)),
  "install-tessaret": (wsl, distro) => wsl.installTessaret(requireWslIpcString("distro", distro)),
  "open-terminal": (wsl, distro) => wsl.openTerminal(requireWslIpcString("distro", distro)),
  add: (wsl, distro) => wsl.addServer(requireWslIpcString("distro", distro)),
  remove: (wsl, id) => wsl.removeServer(requireWslIpcString("server id", id)),
  start: (wsl, id) => wsl.startServer(requireWslIpcString("server id", id)),
}

const channel = (name: string) => `wsl-servers-${name}`

/** Without a controller, WSL belongs to another system. */
export const registerWslIpcHandlers = (controller: WslServersController | undefined): void => {
  if (!controller) {
    registerUnavailableWslIpcHandlers()
    return
  }
  registerSubscription("wsl-servers", channel("event"), controller.subscribe)
  handle(channel("get-state"), controller.getState)
  for (const [name, act] of Object.entries(actions)) {
    handle(channel(name), (_window, value) => act(controller, value))
  }
}

const registerUnavailableWslIpcHandlers = () => {
  const refusal = () => nativeT("desktop.wsl.error.windowsOnly")
  const state = (): WslState => ({ ...initialState, runtime: { available: false, version: null, error: refusal() } })
  handle(channel("subscribe"), (window) => window.send(channel("event"), { type: "state", state: state() }))
  handle(channel("unsubscribe"), () => {})
  handle(channel("get-state"), state)
  for (const name of Object.keys(actions)) {
    handle(channel(name), () => {
      throw new Error(refusal())
    })
  }
}

export const requireWslIpcString = (name: string, value: unknown): string => {
  if (typeof value === "string" && value !== "") return value
  throw new Error(`Invalid ${name}`)
}

export const requireWslIpcStrings = (name: string, value: unknown): readonly string[] => {
  if (!Array.isArray(value) || value.length === 0) throw new Error(`Invalid ${name}`)
  return value.map((each) => requireWslIpcString(name, each))
}
