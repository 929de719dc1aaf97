import type { Companion } from "./Companion.ts"
import type { DevTools } from "./DevTools.ts"
import type { Targets } from "./Targets.ts"

/** What the host works with once the browser has started. */
export interface RunningBrowser {
  readonly devTools: DevTools
  readonly targets: Targets
  readonly companion: Companion
}
