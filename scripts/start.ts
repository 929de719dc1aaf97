/** Opens Vantelo, after building what its window needs. */
import { prepareRun } from "./prepareRun.ts"

await prepareRun()
const { buildPages } = await import("./pages.ts")
await buildPages()
await import("../desktop/main.ts")
