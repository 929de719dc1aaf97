import { defineConfig } from "vite"
import { oneFile } from "./oneFile.ts"

/** The main process as one file. */
export default defineConfig(
  oneFile({ room: "desktop", input: "main.ts", name: "main", external: ["@napi-rs/keyring", "sharp"] }),
)
