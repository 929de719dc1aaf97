import { assert, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber, type Scope } from "effect"
import { engineServices } from "../../app/testing/engineServices.ts"
import { AbsolutePath } from "../../foundation/database/storedPath.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as State from "../../foundation/State.ts"
import * as LocationServiceMap from "../../project/LocationServiceMap.ts"
import { IntegrationID, MethodID } from "../../provider/integrationIDs.ts"
import * as Integration from "../../provider/next/Integration.ts"
import { openFolder } from "../../project/testing/openFolder.ts"
import * as CommandV2 from "./CommandV2.ts"
import type { Plugin } from "./PluginHost.ts"
import { fromPromise } from "./PluginPromise.ts"
import * as PluginV2 from "./PluginV2.ts"

const nodes = LayerNode.group([PluginV2.node, CommandV2.node, Integration.node])

const inFolder = Effect.fnUntraced(function* <A, E>(
  work: Effect.Effect<A, E, LayerNode.Provides<typeof nodes> | Scope.Scope>,
) {
  const { root } = yield* openFolder()
  return yield* Effect.provide(work, LocationServiceMap.get({ directory: AbsolutePath.make(root) }, nodes))
})

const { add, remove, wait } = PluginV2.use
const id = PluginV2.ID.make

const command =
  (name: string): Plugin["effect"] =>
  (host) =>
    host.command.transform(({ update }) => update(name, () => {}))

const commands = Effect.map(CommandV2.use.list(), (list) => list.map(({ name }) => name))

const messageOf = <A, E>(exit: Exit.Exit<A, E>) => (Exit.isFailure(exit) ? String(Cause.squash(exit.cause)) : "")

layer(engineServices([LocationServiceMap.node]), { excludeTestServices: true })("plugins", (it) => {
  it.effect("take one another's place with all that they registered", () =>
    inFolder(
      Effect.gen(function* () {
        yield* add(id("a"), command("one"))
        yield* add(id("b"), command("two"))
        yield* add(id("a"), command("three"))
        assert.deepStrictEqual(yield* commands, ["two", "three"])
        const failing = add(id("a"), (host) => Effect.andThen(command("four")(host), Effect.fail("no luck")))
        assert.strictEqual(messageOf(yield* Effect.exit(failing)), "no luck")
        assert.deepStrictEqual(yield* commands, ["two"])
        assert.strictEqual(messageOf(yield* Effect.exit(wait(id("a")))), "no luck")
        yield* remove(id("b"))
        yield* remove(id("never there"))
        assert.deepStrictEqual(yield* commands, [])
      }),
    ),
  )

  it.effect("can be waited for until what they register can be read", () =>
    inFolder(
      Effect.gen(function* () {
        const waiting = yield* Effect.forkChild(Effect.andThen(wait(id("late")), commands), { startImmediately: true })
        yield* State.batch(Effect.andThen(add(id("late"), command("late")), Effect.sleep("20 millis")))
        assert.deepStrictEqual(yield* Fiber.join(waiting), ["late"])
      }),
    ),
  )

  it.effect("can't start themselves", () =>
    inFolder(
      Effect.gen(function* () {
        const circle: Plugin = { id: "circle", effect: ({ plugin }) => plugin.add(circle) }
        const exit = yield* Effect.exit(add(id("circle"), circle.effect))
        assert.include(messageOf(exit), "Plugin load cycle detected for circle")
      }),
    ),
  )

  it.effect("may be written with promises, their logins too", () =>
    inFolder(
      Effect.gen(function* () {
        const [integrationID, methodID] = [IntegrationID.make("acme"), MethodID.make("browser")]
        const setup = async ({ integration }: any) => {
          await integration.transform(async (draft: any) =>
            draft.method.update({
              integrationID,
              method: { type: "oauth", id: methodID, label: "Browser" },
              authorize: async () => ({
                url: "https://acme.example",
                instructions: "",
                mode: "code",
                callback: async (code: string) => ({ access: code, refresh: "r", expires: 9e15 }),
              }),
            }),
          )
        }
        yield* add(id("acme"), fromPromise({ id: "acme", setup }).effect)
        const { connection, attempt } = yield* Integration.Service
        const { attemptID } = yield* connection.oauth({ integrationID, methodID, inputs: {} })
        yield* attempt.complete({ attemptID, code: "secret-code" })
        const active = yield* connection.active(integrationID)
        assert.deepInclude(yield* connection.resolve(active!), { type: "oauth", methodID, access: "secret-code" })
      }),
    ),
  )
})
