import type { Companion } from "./Companion.ts"
import type { DevTools } from "./DevTools.ts"
import type { FirstWindow } from "./FirstWindow.ts"
import type { Targets } from "./Targets.ts"

/** What the host works with as soon as the browser answers. */
export interface RunningBrowser {
  readonly devTools: DevTools
  readonly targets: Targets
  /** Still starting perhaps, and whoever asks it for something waits. */
  readonly companion: Companion
  readonly first?: FirstWindow | undefined
}
