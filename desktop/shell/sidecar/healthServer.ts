import { once } from "node:events"
import { createServer } from "node:http"
import { basicAuthorization } from "./basicAuthorization.ts"
import type { EngineServer } from "./EngineServer.ts"

/** Tells that the engine is up, and nothing else. It holds the place of the engine's own server. */
export const healthServer = (version: string): EngineServer => ({
  async listen({ hostname, port, username, password }) {
    const expected = basicAuthorization(username, password)
    const answers: Readonly<Record<string, object>> = {
      "GET /api/health": { healthy: true },
      "GET /global/health": { healthy: true, version },
    }
    const server = createServer(({ method, url, headers }, response) => {
      if (headers.authorization !== expected) {
        return response.writeHead(401, { "www-authenticate": `Basic realm="engine"` }).end()
      }
      const answer = answers[`${method} ${url}`]
      if (!answer) return response.writeHead(404).end()
      return response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer))
    })
    await once(server.listen(port, hostname), "listening")
    return {
      async stop() {
        const closed = once(server, "close")
        server.close()
        server.closeAllConnections()
        await closed
      },
    }
  },
})
