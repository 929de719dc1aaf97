import { defineConfig } from "vite"
import { madeWhenUsed } from "./madeWhenUsed.ts"

/** Makes one plain script of the bridge, which the host runs as text before the scripts of every page. */
export default defineConfig({
  root: import.meta.dirname,
  publicDir: false,
  plugins: [madeWhenUsed],
  build: {
    target: "chrome140",
    outDir: "../../dist",
    // The main process lies there too.
    emptyOutDir: false,
    lib: { entry: "main.ts", formats: ["iife"], name: "bridge", fileName: () => "bridge.js" },
  },
})
