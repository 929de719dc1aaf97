/** A server that logs people in to ChatGPT, in the browser and with a code. */
import type { ServerResponse } from "node:http"
import { generatePKCE } from "../../foundation/login/pkce.ts"
import { openAuthorizationServer, type Settings } from "./authorizationServer.ts"

const answer = (response: ServerResponse, status: number, body: object) => {
  response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body))
  return true
}

export const openChatGPT = async (settings: Pick<Settings, "lifetime"> = {}) => {
  const { verifier, challenge } = generatePKCE()
  let code: string | null = null
  const server = await openAuthorizationServer({
    ...settings,
    clientID: "tessaret",
    routes: { authorization: "/oauth/authorize", token: "/oauth/token" },
    // The second one is reached through the device page.
    redirects: ["http://localhost:1455/auth/callback", "http://127.0.0.1/deviceauth/callback"],
    scopes: ["profile", "email"],
    before: async ({ url = "" }, response) => {
      if (url.endsWith("/deviceauth/usercode"))
        return answer(response, 200, { device_auth_id: "1", user_code: "ABCD", interval: "0.001" })
      if (url.endsWith("/deviceauth/token"))
        return answer(response, code ? 200 : 403, { authorization_code: code, code_verifier: verifier })
      if (!url.startsWith("/deviceauth/callback")) return false
      code = new URL(url, "http://localhost").searchParams.get("code")
      return answer(response, 200, {})
    },
  })
  const query = new URLSearchParams({
    client_id: "tessaret",
    response_type: "code",
    scope: "openid",
    redirect_uri: `${server.origin}/deviceauth/callback`,
    code_challenge: challenge,
    code_challenge_method: "S256",
  })
  return {
    ...server,
    /** What the person does on the device page. */
    enterCode: () => server.visit(`${server.origin}/oauth/authorize?${query}`),
  }
}
