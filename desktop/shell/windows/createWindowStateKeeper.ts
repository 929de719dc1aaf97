import type { Bounds, HostWindow, WindowOptions, WindowState } from "../../host/Host.ts"
import { write } from "../logs/runLog.ts"
import { getStore } from "../settings/getStore.ts"
import { windowStateFile } from "./windowFiles.ts"

/** Remembers where a window was, how large and in which state. */
export interface WindowStateKeeper {
  /** As the window was last, or what a new one gets. */
  readonly last: Required<Pick<WindowOptions, "bounds" | "state">>
  /** Keeps up with the window from now on, so that even a killed application finds it again. */
  manage(window: HostWindow): void
}

const defaultSize = { width: 1280, height: 800 }

/** Moving a window tells its bounds many times a second. */
const calm = 200

export const createWindowStateKeeper = (id: string): WindowStateKeeper => {
  const store = getStore(windowStateFile(id))
  const bounds = store.get("bounds")
  const state = store.get("state")
  return {
    last: { bounds: isBounds(bounds) ? bounds : defaultSize, state: isKept(state) ? state : "normal" },
    manage(window) {
      let pending: NodeJS.Timeout | undefined
      const save = () => {
        clearTimeout(pending)
        pending = undefined
        try {
          if (window.state() === "normal") store.set("bounds", window.bounds())
          if (isKept(window.state())) store.set("state", window.state())
        } catch (error) {
          write("window", "failed to keep the window's state", { window: id, error }, "error")
        }
      }
      const saveSoon = () => (pending ??= setTimeout(save, calm))
      window.on("bounds", saveSoon)
      window.on("state", saveSoon)
      window.on("closed", () => pending && save())
    },
  }
}

/** A minimised window comes back as it was before. */
const isKept = (state: unknown): state is WindowState =>
  state === "normal" || state === "maximized" || state === "fullscreen"

/** What no screen has would keep the window, and with it the application, from opening. */
const isBounds = (value: unknown): value is Bounds => {
  const { x, y, width, height } = (value ?? {}) as Record<string, unknown>
  const isWithin = (lowest: number, length: unknown) =>
    Number.isInteger(length) && Number(length) >= lowest && Number(length) <= farthest
  return [x, y].every((side) => isWithin(-farthest, side)) && [width, height].every((side) => isWithin(1, side))
}

const farthest = 2 ** 15
