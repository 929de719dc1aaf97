/** The process of one script. The engine starts it closed to files and programs, and ends it when it takes too long. */
import type { Start } from "../messages.ts"
import { createLink } from "./Link.ts"
import { runScript } from "./runScript.ts"

const link = createLink()

runScript(link.hear() as Start, link)
