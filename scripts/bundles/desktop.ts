import { defineConfig } from "vite"
import { madeWhenUsed } from "../../desktop/app/bridge/madeWhenUsed.ts"
import { oneFile } from "./oneFile.ts"

/** The main process: what starts the browser, and a second file that loads while the browser does. */
export default defineConfig(
  oneFile({
    room: "desktop",
    input: "main.ts",
    file: "main.js",
    later: "later",
    plugins: [madeWhenUsed],
  }),
)
