/**
 * The scripted model as a process of its own: `node serveScriptedModel.ts [--script FILE] [--port N] [--key KEY]`. The file's
 * default export is the script; without one, every message is repeated. It prints its address, or sends it to its parent.
 */
import { resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { parseArgs } from "node:util"
import type { Script } from "./answers.ts"
import * as ScriptedModel from "./ScriptedModel.ts"

const text = { type: "string" } as const
const { script: file, port = "0", key } = parseArgs({ options: { script: text, port: text, key: text } }).values

const repeat: Script = ({ prompt }) => `You said: ${prompt}`
const script: Script = file ? (await import(pathToFileURL(resolve(file)).href)).default : repeat
const { baseURL } = await ScriptedModel.open(script, { port: Number(port), key })

console.log(baseURL)
process.send?.({ baseURL })
process.once("disconnect", () => process.exit())
