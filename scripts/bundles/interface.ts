import solid from "@solidjs/vite-plugin"
import { join } from "node:path"
import { defineConfig, type Plugin } from "vite"
import { qz2ThemeJson } from "../../desktop/shell/theme/qz2Theme.ts"
import { resolveThemeVariant } from "../../desktop/shell/theme/resolveThemeVariant.ts"
import { root } from "../step.ts"

const name = "virtual:theme-colors.css"

/** The colours of the built-in theme as a style sheet. */
const themeColors: Plugin = {
  name: "theme-colors",
  resolveId: (id) => (id === name ? `\0${name}` : undefined),
  load: (id) => {
    if (id !== `\0${name}`) return undefined
    const light = resolveThemeVariant(qz2ThemeJson.light, false)
    const dark = resolveThemeVariant(qz2ThemeJson.dark, true)
    const lines = Object.entries(light).map(
      ([token, color]) => `--${token}: light-dark(${color}, ${dark[token as keyof typeof dark] ?? color});`,
    )
    return `@layer theme { :root { ${lines.join("\n")} } }`
  },
}

/** The engine's own page. It is built apart from the window's, which load none of it. */
export default defineConfig({
  // The page stands at addresses of several parts.
  base: "/",
  plugins: [solid(), themeColors],
  build: {
    target: "chrome140",
    outDir: join(root, "engine/dist/interface"),
    emptyOutDir: true,
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 1000,
  },
  worker: { format: "es" },
})
