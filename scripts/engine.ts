/** Runs the engine by itself, with the page on which it shows a session. */
import { join } from "node:path"
import { buildSessionPage } from "./pages.ts"
import { root } from "./step.ts"

const isStart = ["serve", "start"].some((word) => process.argv.includes(word))
if (isStart) await buildSessionPage()
// The engine in the background begins with the program that started it.
process.argv[1] = join(root, "engine/cli/main.ts")
await import("../engine/cli/main.ts")
