/** Where the output of tools lies that was too long for a model. Every agent may read there. */
import { join } from "node:path"
import * as Global from "../foundation/environment/Global.ts"

export const toolOutputDirectory = join(Global.Path.data, "tool-output")

/** Matches each file there: a pattern for permission rules. */
export const toolOutputFiles = join(toolOutputDirectory, "*")
