/** The process of one script. The engine starts it closed to files and programs, and ends it in any case. */
import type { Start } from "../messages.ts"
import { endWithEngine } from "./endWithEngine.ts"
import { createLink } from "./Link.ts"
import { runScript } from "./runScript.ts"

endWithEngine()

const link = createLink()

const start = link.hear() as Start
link.tell({ type: "begun" })
runScript(start, link)
