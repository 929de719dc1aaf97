/** Opens Vantelo with pages that follow every change of their sources. Debuggers find the window on port 9222. */
import { join } from "node:path"
import { buildBridge } from "./pages.ts"
import { prepareRun } from "./prepareRun.ts"
import { root } from "./step.ts"

await prepareRun()
await buildBridge()
const { createServer } = await import("vite")
const { freePort } = await import("../desktop/shell/system/freePort.ts")
const { DEVELOPMENT_SERVER } = await import("../desktop/shell/windows/pages/developmentServer.ts")

const host = "127.0.0.1"
const port = await freePort()
const server = await createServer({
  configFile: join(root, "renderer/vite.config.ts"),
  // The engine's own page lies there, too, and can't be read with this configuration.
  optimizeDeps: { entries: ["index.html"] },
  // The page has an address of its own, and would look there for news.
  server: {
    host,
    port,
    strictPort: true,
    hmr: { protocol: "ws", host, clientPort: port },
    // While the browser starts.
    warmup: { clientFiles: ["shell/main.tsx"] },
  },
})
await server.listen()
process.env[DEVELOPMENT_SERVER] = `http://${host}:${port}`
process.env["VANTELO_DEBUGGING_PORT"] ??= "9222"
process.env["VANTELO_INSPECT"] ??= "1"
const { openVantelo } = await import("../desktop/main.ts")
// After it, because a restart begins with the environment that it finds, and the model ends with this process.
const { offerScriptedModel } = await import("./offerScriptedModel.ts")
await offerScriptedModel()
await openVantelo()
