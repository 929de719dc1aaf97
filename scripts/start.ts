/** Opens Vantelo, and builds what it needs. */
import { cacheCompiled, prepareRun } from "./prepareRun.ts"

cacheCompiled()
const { buildEngine, buildPages, buildPlugin, loadDesktop } = await import("./pages.ts")
const { wasStartedAgain } = await import("../desktop/host/system/startAgain.ts")
// Who restarts it wants to go on with what ran so far, even while somebody is changing the sources.
const options = { mayBeOld: wasStartedAgain() }
const { openVantelo } = await loadDesktop(options)
await openVantelo(
  async () => void (await Promise.all([prepareRun(), buildEngine(options), buildPlugin(options), buildPages(options)])),
)
