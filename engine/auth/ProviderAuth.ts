/** Logs people in to model providers, by the ways that the plugins of a directory know. */
import { Context, Effect, Fiber, Layer, Schema } from "effect"
import * as Auth from "../foundation/credential/Auth.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { LoginError } from "../foundation/login/LoginError.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Plugin from "../plugin/Plugin.ts"
import type { Authorization as Begun, AuthHook, AuthMethod, LoginResult } from "../plugin/PluginHooks.ts"

const { Finite, Literal, Literals, Record, String, Struct, Union } = Schema

const When = Struct({ key: String, op: Literals(["eq", "neq"]), value: String })

const TextPrompt = Struct({
  type: Literal("text"),
  key: String,
  message: String,
  placeholder: optionalOmitted(String),
  when: optionalOmitted(When),
})

const SelectPrompt = Struct({
  type: Literal("select"),
  key: String,
  message: String,
  options: Schema.Array(Struct({ label: String, value: String, hint: optionalOmitted(String) })),
  when: optionalOmitted(When),
})

export const Method = Struct({
  type: Literals(["oauth", "api"]),
  label: String,
  prompts: optionalOmitted(Schema.Array(Union([TextPrompt, SelectPrompt]))),
}).annotate({ identifier: "ProviderAuthMethod" })
export type Method = typeof Method.Type

/** By provider. Clients name a method by its place in the list. */
export const Methods = Record(String, Schema.Array(Method))
export type Methods = typeof Methods.Type

export const Authorization = Struct({
  url: String,
  method: Literals(["auto", "code"]),
  instructions: String,
}).annotate({ identifier: "ProviderAuthAuthorization" })
export type Authorization = typeof Authorization.Type

const method = Finite.annotate({ description: "Auth method index" })

export const AuthorizeInput = Struct({
  method,
  inputs: Schema.optional(Record(String, String)).annotate({ description: "Prompt inputs" }),
})
export type AuthorizeInput = typeof AuthorizeInput.Type

export const CallbackInput = Struct({
  method,
  code: Schema.optional(String).annotate({ description: "OAuth authorization code" }),
})
export type CallbackInput = typeof CallbackInput.Type

export class OauthMissing extends Schema.TaggedError<OauthMissing>()("ProviderAuthOauthMissing", {
  providerID: String,
}) {}

export class OauthCodeMissing extends Schema.TaggedError<OauthCodeMissing>()("ProviderAuthOauthCodeMissing", {
  providerID: String,
}) {}

export class OauthCallbackFailed extends Schema.TaggedError<OauthCallbackFailed>()(
  "ProviderAuthOauthCallbackFailed",
  {},
) {}

export class ValidationFailed extends Schema.TaggedError<ValidationFailed>()("ProviderAuthValidationFailed", {
  field: String,
  message: String,
}) {}

type CallbackError = OauthMissing | OauthCodeMissing | OauthCallbackFailed | LoginError | Auth.AuthError

export interface Interface {
  readonly methods: () => Effect.Effect<Methods>
  /** Begins a login. Nothing for a method that only takes a key, which the client stores by itself. */
  readonly authorize: (
    input: AuthorizeInput & { readonly providerID: string },
  ) => Effect.Effect<Authorization | undefined, ValidationFailed | LoginError>
  /** Waits for the login that was begun last, and stores it, also when the caller has gone meanwhile. */
  readonly callback: (input: CallbackInput & { readonly providerID: string }) => Effect.Effect<void, CallbackError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ProviderAuth") {}

interface Pending {
  readonly authorization: Begun
  /** Whoever asks a second time for the end of a login that ends by itself waits with the first. */
  completion?: Fiber.Fiber<void, CallbackError>
}

const publicPrompt = (prompt: NonNullable<AuthMethod["prompts"]>[number]) => {
  const { key, message, when } = prompt
  const common = { key, message, ...(when && { when }) }
  if (prompt.type === "select") return { ...common, type: prompt.type, options: prompt.options }
  return { ...common, type: prompt.type, ...(prompt.placeholder && { placeholder: prompt.placeholder }) }
}

const publicMethod = ({ type, label, prompts }: AuthMethod) => ({
  type,
  label,
  ...(prompts && { prompts: prompts.map(publicPrompt) }),
})

const decodeMethods = Schema.decodeUnknownEffect(Methods)

/** The later of two plugins for one provider counts: those that the user has configured come last. */
const hooksOf = (plugins: ReadonlyArray<Plugin.Hooks>): ReadonlyMap<string, AuthHook> =>
  new Map(plugins.flatMap(({ auth }) => (auth?.provider ? [[auth.provider, auth]] : [])))

const mistakeIn = (method: AuthMethod, answers: Readonly<Record<string, string>>) => {
  for (const prompt of method.prompts ?? []) {
    const answer = Object.hasOwn(answers, prompt.key) ? answers[prompt.key] : undefined
    if (prompt.type !== "text" || answer === undefined) continue
    const message = prompt.validate?.(answer)
    if (message) return new ValidationFailed({ field: prompt.key, message })
  }
  return undefined
}

/** What a plugin throws is its own fault, unless it has words for the person. */
const runLogin = <A>(work: () => Promise<A>): Effect.Effect<A, LoginError> =>
  Effect.tryPromise(work).pipe(
    Effect.catch(({ cause }) => (cause instanceof LoginError ? Effect.fail(cause) : Effect.die(cause))),
  )

/** The program that has started the engine decides about its credentials. A login would be stored and never be read. */
const requireOwnCredentials = Effect.suspend(() =>
  Auth.isHandedOver()
    ? Effect.fail(
        new LoginError({ message: "This engine gets its credentials from the program that started it. Log in there." }),
      )
    : Effect.void,
)

const credentialsIn = (result: Exclude<LoginResult, { readonly type: "failed" }>): Auth.Info => {
  if (!("refresh" in result))
    return { type: "api", key: result.key, ...(result.metadata && { metadata: result.metadata }) }
  const { access, refresh, expires, accountId, enterpriseUrl } = result
  return {
    type: "oauth",
    access,
    refresh,
    expires,
    ...(accountId && { accountId }),
    ...(enterpriseUrl && { enterpriseUrl }),
  }
}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const auth = yield* Auth.Service
    const plugins = yield* Plugin.Service
    const state = yield* InstanceState.make(() =>
      Effect.gen(function* () {
        const hooks = hooksOf(yield* plugins.list())
        return { hooks, pending: new Map<string, Pending>(), scope: yield* Effect.scope }
      }),
    )

    const complete = Effect.fnUntraced(function* (
      providerID: string,
      entry: Pending,
      pending: Map<string, Pending>,
      code?: string,
    ): Effect.fn.Return<void, CallbackError> {
      const { method, callback } = entry.authorization
      const result = yield* runLogin(() => (method === "code" ? callback(code) : callback()))
      if (result?.type !== "success") return yield* new OauthCallbackFailed({})
      yield* auth.set(providerID, credentialsIn(result))
      // To store it again would put its old tokens in place of renewed ones.
      if (pending.get(providerID) === entry) pending.delete(providerID)
    })

    return Service.of({
      methods: Effect.fn("ProviderAuth.methods")(function* () {
        const { hooks } = yield* InstanceState.get(state)
        const offered = [...hooks].filter(([, { methods }]) => methods.length > 0)
        const methods = offered.map(([id, hook]) => [id, hook.methods.map(publicMethod)] as const)
        return yield* Effect.orDie(decodeMethods(Object.fromEntries(methods)))
      }),

      authorize: Effect.fn("ProviderAuth.authorize")(function* ({ providerID, method: place, inputs }) {
        const { hooks, pending } = yield* InstanceState.get(state)
        const method = hooks.get(providerID)?.methods[place]
        if (!method) return yield* new LoginError({ message: `There is no such login for ${providerID}` })
        if (method.type !== "oauth") return undefined
        yield* requireOwnCredentials
        const mistake = mistakeIn(method, inputs ?? {})
        if (mistake) return yield* mistake
        const authorization = yield* runLogin(async () => method.authorize?.(inputs))
        if (!authorization) return yield* Effect.die(new Error(`The login "${method.label}" can't be begun`))
        pending.set(providerID, { authorization })
        const { url, method: way, instructions } = authorization
        return { url, method: way, instructions }
      }),

      callback: Effect.fn("ProviderAuth.callback")(function* ({ providerID, code }) {
        const { pending, scope } = yield* InstanceState.get(state)
        const entry = pending.get(providerID)
        if (!entry) return yield* new OauthMissing({ providerID })
        const needsCode = entry.authorization.method === "code"
        if (needsCode && !code) return yield* new OauthCodeMissing({ providerID })
        const running = needsCode || entry.completion?.pollUnsafe() ? undefined : entry.completion
        const completion = running ?? (yield* Effect.forkIn(complete(providerID, entry, pending, code), scope))
        entry.completion = completion
        return yield* Fiber.join(completion)
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [Auth.node, Plugin.node] })

export const use = serviceUse(Service)
