import { defineConfig } from "vite"
import { oneFile } from "./oneFile.ts"

/** The agent's tools as one file. */
export default defineConfig(oneFile({ room: "plugin", input: "main.ts", file: "plugin.mjs" }))
