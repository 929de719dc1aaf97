import { get } from "node:http"
import { basicAuthorization, ENGINE_USERNAME } from "./basicAuthorization.ts"

const patience = 3_000

/** Of the server's own API, and of the one for its directories. */
const routes = ["/api/health", "/global/health"]

/** Whether an engine's server at this address is up and knows the password. Never fails. */
export const checkHealth = async (url: string, password: string | undefined): Promise<boolean> => {
  if (URL.parse(url)?.protocol !== "http:") return false
  const headers = password ? { authorization: basicAuthorization(ENGINE_USERNAME, password) } : undefined
  for (const route of routes) if (await succeeds(new URL(route, url), headers)) return true
  return false
}

/** Without `fetch`, which takes longer to load than the rest of the main process, just when the first page comes. */
const succeeds = (url: URL, headers: Record<string, string> | undefined) =>
  new Promise<boolean>((resolve) => {
    const request = get(url, { ...(headers && { headers }), signal: AbortSignal.timeout(patience) }, (response) => {
      const { statusCode = 0 } = response
      // Nobody reads the body, which would keep the connection.
      response.destroy()
      resolve(statusCode >= 200 && statusCode < 300)
    })
    request.on("error", () => resolve(false))
  })
