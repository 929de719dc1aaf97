/** Opens Vantelo, and builds what it needs. */
import { cacheCompiled, prepareRun } from "./prepareRun.ts"

cacheCompiled()
const { buildEngine, buildPages, loadDesktop } = await import("./pages.ts")
const { openVantelo } = await loadDesktop()
await openVantelo(async () => void (await Promise.all([prepareRun(), buildEngine(), buildPages()])))
