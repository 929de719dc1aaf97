/**
 * Waits on this machine for the browser that a provider sends back at the end of a login:
 *
 *     const listener = yield* CallbackListener.listen({ port: 0, path: "/callback", state, provider: "Acme" })
 *     const tokens = yield* listener.receive((code) => exchange(code))
 *
 * The person reads how it ended only once `receive` knows. Several logins can wait on one port: `state` tells them apart,
 * and without the right one no request can end a login, whatever else it says. The port is free again when the last scope
 * closes.
 */
import { Cause, Deferred, Effect, Exit, type Scope } from "effect"
import { once } from "node:events"
import { createServer, type IncomingMessage, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { errorMessage } from "../error/errorFormat.ts"
import * as KeyedMutex from "../lock/KeyedMutex.ts"
import * as CallbackPage from "./callbackPage.ts"
import { LoginError } from "./LoginError.ts"

/** What the page says of a request that can't end a login. */
export interface Complaints {
  readonly withoutState: string
  readonly wrongState: string
  readonly withoutCode: string
}

export interface Expected {
  /** 0 for any free one. */
  readonly port: number
  readonly path: string
  /** Only the provider and the person's browser hear of it. */
  readonly state: string
  /** How the page calls the provider. */
  readonly provider?: string
  /** Where the page brings the token, for providers that put one into its address in place of a code. */
  readonly tokenPath?: string
  readonly complaints?: Complaints
}

export type Parameters = Readonly<Record<string, string | undefined>>

export interface Listener {
  readonly port: number
  /** Waits for the code (or the token), has `finish` do the rest of the login, and shows how that ended. */
  readonly receive: <A, E, R>(
    finish: (code: string, parameters: Parameters) => Effect.Effect<A, E, R>,
  ) => Effect.Effect<A, E | LoginError, R>
}

interface Wait extends Expected {
  readonly arrived: Deferred.Deferred<Parameters>
  /** Why the login failed, or nothing when it succeeded. */
  readonly outcome: Deferred.Deferred<string | undefined>
}

interface Answer {
  readonly status: number
  readonly body: string
  readonly type?: "html" | "plain"
}

const page = (status: number, body: string): Answer => ({ status, body, type: "html" })

const invalidState: Answer = { status: 400, body: "Invalid state - potential CSRF attack" }

const usualComplaints: Complaints = {
  withoutState: invalidState.body,
  wrongState: invalidState.body,
  withoutCode: "Missing authorization code",
}

const longestReport = 65_536

const readReport = async (request: IncomingMessage): Promise<Parameters> => {
  let report = ""
  for await (const piece of request.setEncoding("utf8")) {
    report += piece
    if (report.length > longestReport) return {}
  }
  try {
    return Object.fromEntries(
      Object.entries(JSON.parse(report) as object).map(([name, value]) => [name, String(value)]),
    )
  } catch {
    return {}
  }
}

/** A page that is loaded anew shows the same outcome. */
const outcomeOf = (wait: Wait, parameters: Parameters): Promise<string | undefined> => {
  Deferred.doneUnsafe(wait.arrived, Exit.succeed(parameters))
  return Effect.runPromise(Deferred.await(wait.outcome))
}

const refusalIn = ({ error, error_description }: Parameters) => error_description || error

const answerReport = async (waits: ReadonlyArray<Wait>, report: Parameters): Promise<Answer> => {
  const wait = waits.find(({ state }) => state === report["state"])
  if (!wait) return invalidState
  const failure = await outcomeOf(wait, report)
  // The page knows of the provider's refusal by itself.
  return failure === undefined || refusalIn(report) ? { status: 200, body: "ok" } : { status: 400, body: failure }
}

const answerBrowser = async (waits: ReadonlyArray<Wait>, parameters: Parameters): Promise<Answer> => {
  const [{ provider, tokenPath, complaints = usualComplaints } = {}] = waits
  const named = provider === undefined ? {} : { provider }
  if (tokenPath) return page(200, CallbackPage.bootstrap({ tokenPath, ...named }))
  const wait = waits.find(({ state }) => state === parameters["state"])
  const complaint = parameters["state"] ? complaints.wrongState : complaints.withoutState
  if (!wait) return page(invalidState.status, CallbackPage.error(complaint, named))
  const failure = await outcomeOf(wait, parameters)
  if (failure === undefined) return page(200, CallbackPage.success(named))
  return page(refusalIn(parameters) ? 200 : 400, CallbackPage.error(failure, named))
}

const answerTo = async (request: IncomingMessage, all: ReadonlySet<Wait>): Promise<Answer> => {
  const { pathname, searchParams } = URL.parse(request.url ?? "", "http://localhost") ?? {}
  const parameters = Object.fromEntries(searchParams ?? [])
  const at = (name: "path" | "tokenPath") => [...all].filter((wait) => wait[name] === pathname)
  if (request.method === "POST" && at("tokenPath").length > 0)
    return answerReport(at("tokenPath"), await readReport(request))
  if (at("path").length > 0) return answerBrowser(at("path"), parameters)
  if (pathname !== "/cancel") return { status: 404, body: "Not found" }
  const cancelled = { status: 200, body: "Login cancelled" }
  const answer = await answerReport([...all], {
    ...parameters,
    error: "access_denied",
    error_description: cancelled.body,
  })
  return answer === invalidState ? answer : cancelled
}

interface Port {
  readonly number: number
  readonly servers: ReadonlyArray<Server>
  readonly waits: Set<Wait>
}

const serve = (waits: ReadonlySet<Wait>) =>
  createServer((request, response) => {
    const write = ({ status, type = "plain", body }: Answer) =>
      response.writeHead(status, { "content-type": `text/${type}; charset=utf-8`, connection: "close" }).end(body)
    answerTo(request, waits).then(write, () => response.destroy())
  })

const close = (servers: ReadonlyArray<Server>) => {
  for (const server of servers) server.close()
  // Whoever is still reading the last page may do so, but not for ever.
  const hangUp = () => servers.forEach((server) => server.closeAllConnections())
  setTimeout(hangUp, 2000).unref()
}

const start = async (server: Server, host: string, port: number): Promise<number> => {
  server.listen({ host, port, exclusive: true })
  await once(server, "listening")
  return (server.address() as AddressInfo).port
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ""

/** A browser may look for "localhost" at either address. Nobody outside this machine reaches them. */
const open = async (wanted: number, attempts = 5): Promise<Port> => {
  const waits = new Set<Wait>()
  const servers = [serve(waits), serve(waits)] as const
  try {
    const number = await start(servers[0], "127.0.0.1", wanted)
    await start(servers[1], "::1", number).catch((error: unknown) => {
      if (!["EADDRNOTAVAIL", "EAFNOSUPPORT"].includes(codeOf(error))) throw error
    })
    return { number, servers, waits }
  } catch (error) {
    close(servers)
    if (wanted === 0 && attempts > 1 && codeOf(error) === "EADDRINUSE") return open(wanted, attempts - 1)
    throw error
  }
}

const ports = new Map<number, Port>()
const opening = KeyedMutex.makeUnsafe<number>()

const join = (wait: Wait) =>
  Effect.gen(function* () {
    const port = ports.get(wait.port) ?? (yield* Effect.tryPromise(() => open(wait.port)))
    ports.set(port.number, port)
    port.waits.add(wait)
    return port
  }).pipe(
    opening.withLock(wait.port),
    Effect.mapError(
      ({ cause }) =>
        // Another program has it. The browser would be sent there.
        new LoginError({ message: `The login can't come back on port ${wait.port}: ${errorMessage(cause)}` }),
    ),
  )

const ended = "This login has ended."

const leave = (port: Port, wait: Wait) => {
  Deferred.doneUnsafe(wait.outcome, Exit.succeed(ended))
  port.waits.delete(wait)
  if (port.waits.size > 0) return
  ports.delete(port.number)
  close(port.servers)
}

const timeout = new LoginError({ message: "OAuth callback timeout - authorization took too long" })

const codeIn = (wait: Wait, parameters: Parameters): Effect.Effect<string, LoginError> => {
  const name = wait.tokenPath ? "access_token" : "code"
  const code = parameters[name]
  const { withoutCode } = wait.complaints ?? usualComplaints
  const missing = wait.tokenPath ? "Missing access_token in callback" : withoutCode
  const refusal = refusalIn(parameters) ?? (code ? undefined : missing)
  return refusal === undefined ? Effect.succeed(code ?? "") : Effect.fail(new LoginError({ message: refusal }))
}

const failureOf = (exit: Exit.Exit<unknown, unknown>) => {
  if (Exit.isSuccess(exit)) return undefined
  return Cause.hasInterruptsOnly(exit.cause) ? ended : errorMessage(Cause.squash(exit.cause))
}

export const listen = Effect.fn("CallbackListener.listen")(function* (
  expected: Expected,
): Effect.fn.Return<Listener, LoginError, Scope.Scope> {
  const wait: Wait = { ...expected, arrived: Deferred.makeUnsafe(), outcome: Deferred.makeUnsafe() }
  const port = yield* Effect.acquireRelease(join(wait), (port) => Effect.sync(() => leave(port, wait)))
  return {
    port: port.number,
    receive: (finish) =>
      Deferred.await(wait.arrived).pipe(
        Effect.timeoutOrElse({ duration: "5 minutes", orElse: () => Effect.fail(timeout) }),
        Effect.flatMap((parameters) => Effect.flatMap(codeIn(wait, parameters), (code) => finish(code, parameters))),
        Effect.onExit((exit) => Deferred.succeed(wait.outcome, failureOf(exit))),
      ),
  }
})
