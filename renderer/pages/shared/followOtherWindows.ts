import type { Loader } from "./createLoader.ts"
import { createTimer } from "./createTimer.ts"

const LOOK_MS = 3000

/** The project of a page may go on in another window, also while it waits for its user here. */
export const followOtherWindows = (project: Pick<Loader<unknown>, "refresh">): void =>
  createTimer(LOOK_MS, () => {
    if (!document.hidden) void project.refresh()
  })
