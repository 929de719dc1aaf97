/** The logins at the servers of one directory that are going on in the browser. */
import { Cause, Effect, Exit, Fiber, FiberMap } from "effect"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as CallbackListener from "../../foundation/login/callbackListener.ts"
import type { Services } from "../connection/connectServer.ts"
import type { Entry, Remote } from "../connection/openConnection.ts"
import { McpError } from "../McpError.ts"
import * as mcpEvent from "../mcpEvent.ts"
import { failed, type MCPStatus } from "../McpStatus.ts"
import type { NotFoundError, Servers } from "../Servers.ts"
import { beginLogin, callbackAddress, type PendingLogin, redeemCode } from "./beginLogin.ts"
import type * as McpBrowser from "./McpBrowser.ts"
import { newState } from "./McpOAuthProvider.ts"

export interface Started {
  /** The page where the person has to go. Empty if the server wants no login: it is connected then. */
  readonly authorizationUrl: string
  readonly oauthState: string
}

type Failure = NotFoundError | McpError

const complaints: CallbackListener.Complaints = {
  withoutState: "Missing required state parameter - potential CSRF attack",
  wrongState: "Invalid or expired state parameter - potential CSRF attack",
  withoutCode: "No authorization code provided",
}

export interface Logins {
  /** For a caller that opens the page itself, and brings the code to `finishAuth`. */
  readonly startAuth: (name: string) => Effect.Effect<Started, Failure>
  readonly finishAuth: (name: string, code: string) => Effect.Effect<MCPStatus, Failure>
  /** Opens the page and waits for the person. The login goes on if the caller doesn't. */
  readonly authenticate: (name: string, onAuthorization?: (url: string) => void) => Effect.Effect<MCPStatus, Failure>
  readonly cancel: (name: string) => Effect.Effect<void>
}

const remote = (name: string, entry: Entry): Effect.Effect<Remote, McpError> => {
  if (entry.type !== "remote") return new McpError({ message: `MCP server ${name} is not a remote server` })
  if (entry.oauth === false) return new McpError({ message: `MCP server ${name} has OAuth explicitly disabled` })
  return Effect.succeed(entry)
}

/** They end with the scope. */
export const open = Effect.fnUntraced(function* (
  services: Services & { readonly browser: McpBrowser.Interface },
  servers: Servers,
) {
  const { browser, events, store } = services
  const directory = yield* InstanceState.directory
  const pending = new Map<string, PendingLogin>()
  const waiting = yield* FiberMap.make<string, MCPStatus, Failure>()

  const remoteEntry = (name: string) => Effect.flatMap(servers.entry(name), (entry) => remote(name, entry))

  const connect = (name: string, entry: Entry) => servers.connect(name, { ...entry, enabled: true })

  const start = Effect.fnUntraced(function* (name: string, entry: Remote, oauthState: string) {
    const begun = yield* beginLogin({ name, entry, directory, store, oauthState })
    if (begun) {
      pending.set(name, begun.login)
      return begun.page
    }
    yield* store.clearOAuthState(name)
    yield* connect(name, entry)
    return ""
  })

  /** A code that is refused leaves the login open for another one. */
  const redeem = Effect.fnUntraced(function* (
    name: string,
    code: string,
    issuerOf: (login: PendingLogin) => string | undefined,
  ) {
    const entry = yield* servers.entry(name)
    const login = pending.get(name)
    if (!login || entry.type !== "remote" || entry.url !== login.serverUrl) {
      return yield* new McpError({ message: `No pending OAuth flow for MCP server: ${name}` })
    }
    yield* redeemCode(login, code, issuerOf(login))
    pending.delete(name)
    yield* store.clearCodeVerifier(name)
    return entry
  })

  const openPage = (mcpName: string, url: string) =>
    browser
      .open(url)
      .pipe(Effect.catch(() => Effect.ignoreCause(events.publish(mcpEvent.BrowserOpenFailed, { mcpName, url }))))

  const loginInBrowser = Effect.fnUntraced(function* (name: string, onAuthorization?: (url: string) => void) {
    const entry = yield* remoteEntry(name)
    const oauthState = newState()
    const callback = yield* CallbackListener.listen({
      ...callbackAddress(entry),
      state: oauthState,
      provider: "MCP",
      complaints,
    })
    const page = yield* start(name, entry, oauthState)
    if (!page) return undefined
    const login = pending.get(name)
    onAuthorization?.(page)
    yield* openPage(name, page)
    return yield* callback.receive((code, { iss }) => {
      // A later login has taken the place of this one, whose code would be of no use to it.
      if (pending.get(name) !== login) return new McpError({ message: "OAuth state mismatch - potential CSRF attack" })
      return redeem(name, code, () => iss)
    })
  }, Effect.scoped)

  const login = (name: string, onAuthorization?: (url: string) => void) =>
    loginInBrowser(name, onAuthorization).pipe(
      Effect.flatMap((entry) => (entry ? connect(name, entry) : Effect.sync(() => servers.statusOf(name)))),
      Effect.catchTags({
        CodeRefused: ({ message }) => Effect.succeed(failed(message)),
        LoginError: ({ message }) => Effect.fail(new McpError({ message })),
      }),
    )

  const logins: Logins = {
    startAuth: Effect.fnUntraced(function* (name) {
      const entry = yield* remoteEntry(name)
      const oauthState = newState()
      return { authorizationUrl: yield* start(name, entry, oauthState), oauthState }
    }),
    finishAuth: (name, code) =>
      redeem(name, code, ({ provider }) => provider.issuer).pipe(
        Effect.flatMap((entry) => connect(name, entry)),
        Effect.catchTag("CodeRefused", ({ message }) => Effect.succeed(failed(message))),
      ),
    authenticate: Effect.fnUntraced(function* (name, onAuthorization) {
      const exit = yield* Fiber.await(yield* FiberMap.run(waiting, name, login(name, onAuthorization)))
      if (Exit.isFailure(exit) && Cause.hasInterruptsOnly(exit.cause)) {
        return yield* new McpError({ message: "Authorization cancelled" })
      }
      return yield* exit
    }),
    cancel: (name) =>
      Effect.andThen(
        FiberMap.remove(waiting, name),
        Effect.sync(() => void pending.delete(name)),
      ),
  }
  return logins
})
