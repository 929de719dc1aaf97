/** Opens Vantelo, after building what its window needs. */
import { prepareRun } from "./prepareRun.ts"

await prepareRun()
const { buildEngine, buildPages } = await import("./pages.ts")
await Promise.all([buildEngine(), buildPages()])
await import("../desktop/main.ts")
