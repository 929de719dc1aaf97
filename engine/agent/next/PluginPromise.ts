/** Plugins whose authors write promises: `export default { id: "acme", setup: async (context) => … }`. */
import { Effect, type Scope } from "effect"
import type * as State from "../../foundation/State.ts"
import { runPlugin } from "../../plugin/pluginCode.ts"
import type { Plugin, PluginHost } from "./PluginHost.ts"
import { withPromisedLogins } from "./promisedLogins.ts"

type Run = <A>(effect: Effect.Effect<A, unknown, Scope.Scope>) => Promise<A>
type Callback<A> = (value: A) => unknown

interface Registration {
  readonly dispose: () => Promise<void>
}

type Register<A> = (
  hook: (value: A) => Effect.Effect<void, unknown>,
) => Effect.Effect<State.Registration, never, Scope.Scope>

/** The callback may return a promise, which is waited for. */
const promised =
  <A>(run: Run, register: Register<A>) =>
  async (callback: Callback<A>): Promise<Registration> => {
    const hook = (value: A) => Effect.promise(async () => void (await callback(value)))
    const { dispose } = await run(register(hook))
    return { dispose: () => run(dispose) }
  }

interface Registry<Draft> {
  readonly transform: Register<Draft>
  readonly reload: () => Effect.Effect<void>
}

const registry = <Draft>(run: Run, { transform, reload }: Registry<Draft>) => ({
  transform: promised(run, transform),
  reload: () => run(reload()),
})

const contextOf = (run: Run, host: PluginHost) => {
  const { options, agent, catalog, command, reference, skill, aisdk, integration, plugin } = host
  const { active, resolve } = integration.connection
  return {
    options,
    agent: registry(run, agent),
    catalog: registry(run, catalog),
    command: registry(run, command),
    reference: registry(run, reference),
    skill: registry(run, skill),
    aisdk: { sdk: promised(run, aisdk.sdk), language: promised(run, aisdk.language) },
    integration: {
      ...registry(run, {
        reload: integration.reload,
        transform: (hook) => integration.transform((draft) => hook(withPromisedLogins(draft))),
      }),
      connection: {
        active: (id: Parameters<typeof active>[0]) => run(active(id)),
        resolve: (connection: Parameters<typeof resolve>[0]) => run(resolve(connection)),
      },
    },
    plugin: {
      add: (other: PromisePlugin) => run(plugin.add(fromPromise(other))),
      remove: (id: string) => run(plugin.remove(id)),
    },
  }
}

export interface PromisePlugin {
  readonly id: string
  readonly setup: (context: any) => unknown
}

/** What the plugin registers later also ends with it. */
export const fromPromise = ({ id, setup }: PromisePlugin): Plugin => ({
  id,
  effect: Effect.fnUntraced(function* (host) {
    const run: Run = Effect.runPromiseWith(yield* Effect.context<Scope.Scope>())
    yield* Effect.promise(async () => runPlugin(id, () => setup(contextOf(run, host))))
  }),
})
