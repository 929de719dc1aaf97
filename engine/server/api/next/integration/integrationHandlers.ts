import { Effect, Layer } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import type * as Credential from "../../../../provider/next/Credential.ts"
import * as Integration from "../../../../provider/next/Integration.ts"
import { InvalidRequestError } from "../../../answer/apiErrors.ts"
import { answerFilled, hereFilled } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

const { node, Service } = Integration

/** What the other side says of it stays with the attempt. */
const refused = () => new InvalidRequestError({ message: "Authentication failed", kind: "integration_authorization" })

const codeRequired = () =>
  new InvalidRequestError({ message: "Authorization code is required", kind: "integration_code_required" })

const keptElsewhere = ({ message }: Credential.KeptElsewhereError) =>
  new InvalidRequestError({ message, kind: "credential_kept_elsewhere" })

const integrationHandlers = HttpApiBuilder.group(ServerApi, "server.integration", (handlers) =>
  handlers.handleAll({
    "integration.list": Effect.fn("IntegrationsHttpApi.list")(() =>
      answerFilled(
        node,
        Service.use(({ list }) => list()),
      ),
    ),
    "integration.get": Effect.fn("IntegrationsHttpApi.get")(({ params }) =>
      answerFilled(
        node,
        Service.use(({ get }) => get(params.integrationID)),
      ),
    ),
    "integration.connect.key": Effect.fn("IntegrationsHttpApi.key")(({ params, payload }) =>
      hereFilled(
        node,
        Service.use(({ connection }) => connection.key({ ...params, ...payload })),
      ),
    ),
    "integration.connect.oauth": Effect.fn("IntegrationsHttpApi.oauth")(({ params, payload }) =>
      answerFilled(
        node,
        Service.use(({ connection }) => Effect.mapError(connection.oauth({ ...params, ...payload }), refused)),
      ),
    ),
    "integration.attempt.status": Effect.fn("IntegrationsHttpApi.status")(({ params }) =>
      answerFilled(
        node,
        Service.use(({ attempt }) => attempt.status(params.attemptID)),
      ),
    ),
    "integration.attempt.complete": Effect.fn("IntegrationsHttpApi.complete")(({ params, payload }) =>
      hereFilled(
        node,
        Service.use(({ attempt }) =>
          Effect.catchTags(attempt.complete({ ...params, ...payload }), {
            "Integration.CodeRequired": codeRequired,
            "Integration.Authorization": refused,
          }),
        ),
      ),
    ),
    "integration.attempt.cancel": Effect.fn("IntegrationsHttpApi.cancel")(({ params }) =>
      hereFilled(
        node,
        Service.use(({ attempt }) => attempt.cancel(params.attemptID)),
      ),
    ),
  }),
)

const credentialHandlers = HttpApiBuilder.group(ServerApi, "server.credential", (handlers) =>
  handlers.handleAll({
    "credential.update": Effect.fn("CredentialsHttpApi.update")(({ params: { credentialID }, payload }) =>
      hereFilled(
        node,
        Service.use(({ connection }) => Effect.mapError(connection.update(credentialID, payload), keptElsewhere)),
      ),
    ),
    "credential.remove": Effect.fn("CredentialsHttpApi.remove")(({ params: { credentialID } }) =>
      hereFilled(
        node,
        Service.use(({ connection }) => Effect.mapError(connection.remove(credentialID), keptElsewhere)),
      ),
    ),
  }),
)

export const integrationsHandlers = Layer.mergeAll(integrationHandlers, credentialHandlers)
