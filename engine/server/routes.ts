/** Everything that the engine answers, and what each request passes on its way there. */
import { constants } from "node:buffer"
import { ByteSize, Effect, Layer } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import { MaxBodySize } from "effect/http/HttpIncomingMessage"
import * as HttpMiddleware from "effect/http/HttpMiddleware"
import * as HttpRouter from "effect/http/HttpRouter"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Database from "../foundation/database/Database.ts"
import * as ConnectTickets from "./access/ConnectTickets.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { admit, type Admission } from "./access/admit.ts"
import { isAllowedCorsOrigin } from "./access/isAllowedCorsOrigin.ts"
import { answerDefects } from "./answer/answerDefects.ts"
import { compress } from "./answer/compress.ts"
import { schemaErrorLayer } from "./answer/schemaErrors.ts"
import { configHandlers } from "./api/config/configHandlers.ts"
import { controlHandlers } from "./api/control/controlHandlers.ts"
import { controlPlaneHandlers } from "./api/control/controlPlaneHandlers.ts"
import { EventApi } from "./api/event/EventApi.ts"
import { eventHandlers } from "./api/event/eventHandlers.ts"
import { experimentalHandlers } from "./api/experimental/experimentalHandlers.ts"
import { fileHandlers } from "./api/file/fileHandlers.ts"
import { globalHandlers } from "./api/global/globalHandlers.ts"
import { InstanceApi } from "./api/InstanceApi.ts"
import { mcpHandlers } from "./api/mcp/mcpHandlers.ts"
import { permissionHandlers } from "./api/permission/permissionHandlers.ts"
import { projectCopyNameHandlers } from "./api/project/projectCopyNameHandlers.ts"
import { projectHandlers } from "./api/project/projectHandlers.ts"
import { providerHandlers } from "./api/provider/providerHandlers.ts"
import { PtyConnectApi } from "./api/pty/PtyApi.ts"
import { ptyConnectHandlers, ptyHandlers } from "./api/pty/ptyHandlers.ts"
import { questionHandlers } from "./api/question/questionHandlers.ts"
import { RootApi } from "./api/RootApi.ts"
import { admissionLayer } from "./api/next/AdmissionMiddleware.ts"
import { nextHandlers } from "./api/next/nextHandlers.ts"
import { ServerApi } from "./api/next/ServerApi.ts"
import { sessionHandlers } from "./api/session/sessionHandlers.ts"
import { syncHandlers } from "./api/sync/syncHandlers.ts"
import { tuiHandlers } from "./api/tui/tuiHandlers.ts"
import { workspaceHandlers } from "./api/workspace/workspaceHandlers.ts"
import { instanceHandlers } from "./api/instance/instanceHandlers.ts"
import { hostedInterface, interfaceAddress } from "./interface/hostedInterface.ts"
import { findInterface, interfaceFolder, ownInterface } from "./interface/ownInterface.ts"
import { fence } from "./instance/fence.ts"
import { instanceContextLayer } from "./instance/InstanceContext.ts"
import { requestPlaceLayer } from "./instance/RequestPlace.ts"
import { servedWorkspace } from "./instance/requestLocation.ts"

/**
 * These answer for InstanceApi alone. `ptyHandlers` belongs here, whereas `ptyConnectHandlers` is
 * provided to PtyConnectApi on its own in `routes`.
 */
const handlersOfInstance = Layer.mergeAll(
  configHandlers,
  experimentalHandlers,
  fileHandlers,
  instanceHandlers,
  mcpHandlers,
  permissionHandlers,
  projectHandlers,
  projectCopyNameHandlers,
  providerHandlers,
  ptyHandlers,
  questionHandlers,
  sessionHandlers,
  syncHandlers,
  tuiHandlers,
  workspaceHandlers,
)

/** Few ever ask for it, and it takes a while to write. */
const document = Effect.promise(async () => {
  // Imported within the effect, so the module loads with the first request for the document and
  // not when the engine starts. A failed import is a defect here, not a typed error.
  const { openapi } = await import("./document/PublicApi.ts")
  return HttpServerResponse.jsonUnsafe(openapi())
})

/** An interface that somebody hosts goes before the engine's own. */
const webInterface = Layer.unwrap(
  Effect.gen(function* () {
    // With a hosted address, neither the flag nor the files on disk are looked at. That route
    // takes every method, while the engine's own interface takes GET only.
    const address = yield* interfaceAddress
    const client = yield* HttpClient.HttpClient
    if (address) return HttpRouter.add("*", "/*", hostedInterface(address, client))
    const { disableEmbeddedWebUi } = yield* RuntimeFlags.Service
    // The flag spares the search for files. If it is set, or if no files are found, the layer
    // stays empty and the engine answers without an interface.
    const files = disableEmbeddedWebUi ? undefined : yield* findInterface(yield* interfaceFolder)
    return files ? HttpRouter.add("GET", "/*", ownInterface(files)) : Layer.empty
  }),
)

/**
 * The interface has the least specific path, so it gets only what no other route matches. The four
 * layers at the end are provided to the whole merge, so the APIs share them instead of each
 * bringing its own.
 */
const routes = Layer.mergeAll(
  Layer.provide(HttpApiBuilder.layer(RootApi), [controlHandlers, controlPlaneHandlers, globalHandlers]),
  Layer.provide(HttpApiBuilder.layer(EventApi), eventHandlers),
  Layer.provide(HttpApiBuilder.layer(InstanceApi), handlersOfInstance),
  Layer.provide(HttpApiBuilder.layer(PtyConnectApi), ptyConnectHandlers),
  Layer.provide(HttpApiBuilder.layer(ServerApi), nextHandlers),
  HttpRouter.add("GET", "/doc", document),
  webInterface,
).pipe(Layer.provide([schemaErrorLayer, instanceContextLayer, admissionLayer, requestPlaceLayer]))

/**
 * In seconds, as browsers expect it: 24 × 60 × 60 is one day.
 */
const preflightLifetime = 86_400

/** Nothing could take a longer one for text. */
const longestBody = ByteSize.bytes(constants.MAX_STRING_LENGTH)

/** Answers any request with the services at hand. */
export const makeHandler = Effect.fnUntraced(function* ({
  cors: origins = [],
  ...others
}: Omit<Admission, "isTicket">) {
  // The page of a hosted interface has an origin of its own, which has to be let in like those
  // from the options. Origins [A] and an address at B give [A, B]; without an address the list
  // stays [A].
  const address = yield* interfaceAddress
  const { isValid: isTicket } = yield* ConnectTickets.Service
  // One record serves both `admit` and the CORS check below, so the two judge an origin by the
  // same list.
  const admission = { ...others, isTicket, cors: address ? [...origins, address.origin] : origins }
  const cors = HttpMiddleware.cors({
    allowedOrigins: (origin) => isAllowedCorsOrigin(origin, admission),
    maxAge: preflightLifetime,
  })
  // The layers are built here, once for each handler, and the requests then share what was built.
  // Work in a layer therefore happens before the first request, and its failure keeps the handler
  // from being made.
  const route = yield* HttpRouter.toHttpEffect(routes)
  const database = yield* Database.Service
  // Decided once, when the handler is made, and not for each request. Without a served workspace
  // the route runs bare.
  const fenced = (yield* servedWorkspace) ? fence(database)(route) : route
  // Provided around the fence as well, so that the limit also holds for a body that is read there.
  const bounded = Effect.provideService(fenced, MaxBodySize, longestBody)
  // The last in the pipe is the outermost. A request meets `cors` first, then `admit`,
  // `answerDefects`, `compress`, and at last the fence and the routes; the answer goes back the
  // other way. So a preflight, which carries no credentials, is answered before `admit` could
  // refuse it, and a refusal still gets the CORS headers that let a page read it. `answerDefects`
  // also covers what goes wrong in `compress`.
  return { answer: bounded.pipe(compress, answerDefects, admit(admission), cors) }
})
