/** Opens Vantelo, after building what its window needs. */
import { buildPages } from "./pages.ts"

await buildPages()
await import("../desktop/main.ts")
