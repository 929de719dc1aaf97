import { defineConfig } from "vite"
import { madeWhenUsed } from "../../desktop/app/bridge/madeWhenUsed.ts"
import { oneFile } from "./oneFile.ts"

/** The main process as one file. */
export default defineConfig(
  oneFile({
    room: "desktop",
    input: "main.ts",
    file: "main.js",
    plugins: [madeWhenUsed],
  }),
)
