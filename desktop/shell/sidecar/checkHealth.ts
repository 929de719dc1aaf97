import { basicAuthorization, ENGINE_USERNAME } from "./basicAuthorization.ts"

const patience = 3_000

/** Of the server's own API, and of the one for its directories. */
const routes = ["/api/health", "/global/health"]

/** Whether an engine's server at this address is up and knows the password. Never fails. */
export const checkHealth = async (url: string, password: string | undefined): Promise<boolean> => {
  if (!URL.canParse(url)) return false
  const headers = password ? { authorization: basicAuthorization(ENGINE_USERNAME, password) } : undefined
  for (const route of routes) if (await succeeds(new URL(route, url), headers)) return true
  return false
}

const succeeds = async (url: URL, headers: Record<string, string> | undefined) => {
  try {
    const request = { ...(headers && { headers }), redirect: "manual", signal: AbortSignal.timeout(patience) } as const
    const response = await fetch(url, request)
    // Nobody reads the body, which would keep the connection.
    void response.body?.cancel().catch(() => undefined)
    return response.ok
  } catch {
    return false
  }
}
