/** Short enough for every file system. Our own ids are much shorter. */
const longest = 100

const fileName = (id: string) => id.replaceAll(/[^A-Za-z0-9._-]/g, "-").slice(0, longest)

/** Keeps where a window was and how large. */
export const windowStateFile = (id: string): string => `window-state-${fileName(id)}.json`

/** The store in which the pages of a window keep what belongs to it alone. */
export const windowDataFile = (id: string): string => `tessaret.window.${fileName(id)}.dat`
