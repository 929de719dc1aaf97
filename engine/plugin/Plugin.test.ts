/*
 * Runs the plugin service against temporary projects and checks starting, the order of hooks,
 * events, disposal, failures and time limits. machineWith writes plugin sources and a
 * configuration to disk and returns two wrappers: inProject names the directory, provide supplies
 * the engine's services. An effect has to pass through both, because the service keeps its plugins
 * per directory. Plugins and the engine's logger write into one shared array, log, from which the
 * tests read what happened and in what order.
 */
import { assert, it } from "@effect/vitest"
import { Cause, Effect, Exit, Fiber, Layer, Logger, Schema, type Scope, Stream } from "effect"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import * as Database from "../foundation/database/Database.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as Event from "../foundation/event/Event.ts"
import * as DurableEvents from "../foundation/event/DurableEvents.ts"
import * as EventV2 from "../foundation/event/EventV2.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Global from "../foundation/environment/Global.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { disposeInstance } from "../foundation/instance/instanceRegistry.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { logLine } from "../foundation/log/logLine.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { Patience } from "../config/Patience.ts"
import * as EngineAccess from "./EngineAccess.ts"
import * as InternalPlugins from "./InternalPlugins.ts"
import * as Npm from "../package/Npm.ts"
import * as Plugin from "./Plugin.ts"
import { SessionError } from "../foundation/sessionError.ts"

const files = LayerNode.compile(FSUtil.node)

/** The registry can't be reached, which takes long to find out. */
const noPackages = Layer.succeed(Npm.Service, {
  // Neither of these ever completes, so a start that waited for the registry would hang. The
  // plugins in these tests are named as files or addresses, not as packages.
  add: () => Effect.never,
  install: () => Effect.never,
  which: () => Effect.undefined,
})

interface Machine {
  /**
   * The plugins by file name, in load order; addresses are named only. Each can write to `log`, which is the client that
   * it is given.
   */
  readonly plugins: Readonly<Record<string, string>>
  /**
   * These run before the plugins from files, which the first test relies on for its sum.
   */
  readonly internal?: ReadonlyArray<InternalPlugins.InternalPlugin>
  readonly flags?: Partial<RuntimeFlags.Interface>
}

/** A project whose configuration names the plugins, with everything that they and the engine write down. */
const machineWith = Effect.fnUntraced(function* ({ plugins, internal = [], flags }: Machine) {
  const fs = yield* FSUtil.Service
  // Links in the temporary path are resolved here, so that the paths and addresses expected later
  // have one spelling.
  const root = yield* fs.realPath(yield* fs.makeTempDirectoryScoped())
  const directory = join(root, "project")
  const isAddress = (name: string) => name.startsWith("file:")
  // Only the first part of a path is named, so that a plugin can be a directory: "empty/readme.md"
  // gives "./empty", and "good.mjs" gives "./good.mjs".
  const specOf = (name: string) => (isAddress(name) ? name : `./${name.split("/")[0]}`)
  // Load order rests on the order of the object's keys, which is that of insertion for names like
  // these; a name that is a whole number would move to the front. The name is also the plugin's
  // option, by which recorder signs its lines.
  const origins = Object.keys(plugins).map((name) => [specOf(name), { name }])
  // An address is listed in the configuration, but no file is written for it.
  for (const [name, code] of Object.entries({ ...plugins, "tessaret.json": JSON.stringify({ plugin: origins }) }))
    if (!isAddress(name)) yield* fs.writeWithDirs(join(directory, name), code)

  // Plugins and logger share this array, so that their lines stand in the order in which they were
  // written. It must be emptied in place, never replaced, since the plugins hold on to it.
  const log: Array<string> = []
  const clients: Array<EngineAccess.ClientOptions> = []
  const server: EngineAccess.Server = {
    url: () => undefined,
    fetch: async () => new Response(),
    headers: () => ({ Authorization: "Basic dGVzdA==" }),
    // The client is the log itself, so a plugin writes a line with client.push. The options are
    // kept for the test to look at.
    createTessaretClient: (options) => {
      clients.push(options)
      return log
    },
  }
  const access: EngineAccess.Interface = {
    server: () => Effect.succeed(server),
  }
  // Home, data and configuration lie beside the project under the temporary root, so that the
  // settings of whoever runs the tests stay out. The remaining paths are those of Global.Path.
  const directories = {
    ...Global.Path,
    home: join(root, "home"),
    data: join(root, "data"),
    config: join(root, "config"),
  }
  const logger = Logger.make((options) => void log.push(logLine(options)))
  // Switches are read from the environment first, and those of the test are laid over them.
  const switches = Effect.map(Effect.provide(RuntimeFlags.Service, RuntimeFlags.layer), (all) => ({ ...all, ...flags }))
  return {
    directory,
    inProject: Effect.provideService(InstanceRef, { directory, worktree: root, project: { id: "p", worktree: root } }),
    log,
    clients,
    // Failures name a plugin by its full file address, not by the relative path in the
    // configuration.
    address: (name: string) => pathToFileURL(join(directory, name)).href,
    provide: Effect.provide(
      LayerNode.compile(LayerNode.group([EventV2.node, Plugin.node]), [
        [Global.node, Global.layerOf(directories)],
        [Database.node, Database.layerFromPath(":memory:")],
        [DurableEvents.node, DurableEvents.layerOf()],
        [Npm.node, noPackages],
        [EngineAccess.node, Layer.succeed(EngineAccess.Service, access)],
        [RuntimeFlags.node, Layer.effect(RuntimeFlags.Service, switches)],
        [InternalPlugins.node, InternalPlugins.layerOf(() => internal)],
      ]).pipe(Layer.provideMerge(Logger.layer([logger]))),
    ),
  }
})

/**
 * Uses the real clock, which the time limits and the plugins' own promises need. The temporary
 * directory lives as long as the test's scope.
 */
const live = <E>(name: string, test: () => Effect.Effect<void, E, FSUtil.Service | Scope.Scope>) =>
  it.live(name, () => Effect.provide(test(), files))

/** A plugin that writes down its name and what these hooks of it are called with. */
const recorder = (...hooks: ReadonlyArray<string>) => `export default {
  id: "recorder",
  server: async ({ client: log }, { name }) => Object.fromEntries(
    ${JSON.stringify(hooks)}.map((hook) => [hook, async (input) => void log.push([name, hook, JSON.stringify(input)].join(" "))])
  ),
}`

const failing = (hook: string) =>
  `export default { id: "failing", server: async () => ({ "${hook}": async () => { throw new Error("${hook} failed") } }) }`

live("plugins start once for a directory, and work on one output one after the other", () =>
  Effect.gen(function* () {
    // Each run adds a digit, so the result shows which hooks ran and in what order: the internal
    // plugin sets 1, then 1 * 10 + 2 = 12, then 12 * 10 + 3 = 123. Swapped files would give 132,
    // and running the function exported as both one and same twice would give 1233.
    const warmer = (degrees: number) =>
      `"chat.params": async (input, output) => { output.temperature = output.temperature * 10 + ${degrees} }`
    const machine = yield* machineWith({
      internal: [
        { name: "broken", server: () => Promise.reject(new Error("no luck")) },
        { name: "own", server: () => ({ "chat.params": (_, output) => void (output.temperature = 1) }) },
      ],
      plugins: {
        "object.mjs": `export default { id: "a", async server(input, options) {
          input.client.push([input.directory, input.worktree, input.serverUrl, options.name].join())
          return { ${warmer(2)} }
        } }`,
        "functions.mjs": `
          export const one = async () => ({ ${warmer(3)} })
          export const same = one
          export default async () => undefined`,
      },
    })
    yield* Effect.gen(function* () {
      const params = { topP: undefined, topK: undefined, maxOutputTokens: undefined, options: {} }
      const input = { sessionID: "s", agent: "build", model: {}, provider: {}, message: {} }
      const output = { ...params, temperature: 0 }
      // All three ask before the plugins have started, so that they compete for the same start.
      const results = yield* Effect.all(
        [Plugin.use.trigger("chat.params", input, output), Plugin.use.init(), Plugin.use.list()],
        { concurrency: "unbounded" },
      )
      assert.strictEqual(results[0], output)
      assert.strictEqual(output.temperature, 123)
      // Counted are the working internal plugin, object.mjs and two functions of functions.mjs:
      // the one with two names counts once, and the default one counts although it returns no
      // hooks.
      assert.strictEqual(results[2].length, 4)
    }).pipe(machine.inProject, machine.provide)
    const { directory, clients, log } = machine
    assert.deepInclude(clients[0], { directory, headers: { Authorization: "Basic dGVzdA==" } })
    assert.isFunction(clients[0]?.fetch)
    // Another warning or error before these lines would shift the places checked below.
    const told = log.filter((line) => !line.includes("level=INFO"))
    assert.match(told[0] ?? "", /level=ERROR .*"failed to load internal plugin" name=broken error="no luck"/)
    // The server here has no address, and the plugin is given this local one instead.
    assert.strictEqual(told[1], `${directory},${join(directory, "..")},http://127.0.0.1:4096/,object.mjs`)
  }),
)

live("a hook that fails, fails its caller, and the later ones don't run", () =>
  Effect.gen(function* () {
    const machine = yield* machineWith({
      plugins: {
        "first.mjs": recorder("tool.execute.before"),
        "second.mjs": failing("tool.execute.before"),
        "third.mjs": recorder("tool.execute.before"),
      },
    })
    const call = { tool: "read", sessionID: "s", callID: "c" }
    const exit = yield* Plugin.use
      .trigger("tool.execute.before", call, { args: {} })
      .pipe(Effect.exit, machine.inProject, machine.provide)
    // The failure is a defect: trigger declares no error type, so callers don't get it as an
    // expected error.
    assert.isTrue(Exit.hasDies(exit))
    assert.match(String(Exit.isFailure(exit) && Cause.squash(exit.cause)), /tool.execute.before failed/)
    // The recorders' lines are picked out by this fragment; third.mjs would appear here if it had
    // run.
    assert.deepStrictEqual(
      machine.log.filter((line) => line.includes("mjs tool")),
      [`first.mjs tool.execute.before ${JSON.stringify(call)}`],
    )
  }),
)

const Ticked = Event.define({ type: "test.ticked", schema: { tick: Schema.Int } })

live("plugins hear of the configuration, of their directory's events and of its end, whatever happens to others", () =>
  Effect.gen(function* () {
    // The recorder comes last, so it is reached only if the failures before it are contained.
    const machine = yield* machineWith({
      plugins: {
        "deaf.mjs": failing("event"),
        "hasty.mjs": failing("config"),
        "stuck.mjs": failing("dispose"),
        "good.mjs": recorder("config", "event", "dispose"),
      },
    })
    // Empties the log as it reads, so that each check sees only what was written since the one
    // before.
    const ownLines = () => machine.log.splice(0).filter((line) => line.startsWith("good.mjs"))
    yield* Effect.gen(function* () {
      const tick = (tick: number, directory?: string) =>
        EventV2.use.publish(
          Ticked,
          { tick },
          directory ? { location: { directory: AbsolutePath.make(directory) } } : {},
        )
      yield* Plugin.use.init()
      const [started] = ownLines()
      assert.match(started ?? "", /^good.mjs config .*"plugin_origins"/)

      // Neither an event without a directory nor one for another directory is heard, though both
      // are published from within the project.
      yield* tick(1)
      yield* tick(2, "/elsewhere")
      const { id } = yield* tick(3, machine.directory)
      // The log is read without a pause: the hook has been called when publish returns, and it
      // writes before it waits for anything.
      assert.deepStrictEqual(ownLines(), [
        `good.mjs event ${JSON.stringify({ event: { id, type: "test.ticked", properties: { tick: 3 } } })}`,
      ])

      yield* Effect.promise(() => disposeInstance(machine.directory))
      // If the subscription outlived the directory, this would add an event line after the one for
      // dispose.
      yield* tick(4, machine.directory)
      // The line ends in a space because dispose gets no input: its JSON is undefined, which join
      // turns into nothing.
      assert.deepStrictEqual(ownLines(), ["good.mjs dispose "])
      yield* Plugin.use.init()
      assert.match(ownLines().join(), /^good.mjs config/)
    }).pipe(machine.inProject, machine.provide)
  }),
)

live("a plugin that can't be used is reported, and the others start", () =>
  Effect.gen(function* () {
    // Only good.mjs is usable. The address fails because "%/p" is no valid escape, and mixed.mjs
    // because one export is a string, which is noticed before its function is called.
    const machine = yield* machineWith({
      plugins: {
        "empty/readme.md": "",
        "file:///tmp/100%/plugin.js": "",
        "broken.mjs": `throw new Error("out of order")`,
        "tessaret-copilot-auth.mjs": `throw new Error("never loaded")`,
        "nameless.mjs": `export default { server: async () => ({}) }`,
        "mixed.mjs": `export const run = () => { throw new Error("never called") }; export const version = "1"`,
        "good.mjs": recorder(),
      },
    })
    const { address, directory } = machine
    yield* Effect.gen(function* () {
      const events = yield* EventV2.Service
      const errors = events.subscribe(SessionError).pipe(Stream.take(3), Stream.runCollect)
      // Listening has to begin before list starts the plugins. The join below ends only when three
      // errors have arrived.
      const reported = yield* Effect.forkScoped(errors, { startImmediately: true })
      assert.strictEqual((yield* Plugin.use.list()).length, 1)
      const missing = `Plugin directory ${join(directory, "empty")} is missing package.json or index file`
      // The order of the reports is left open. Nothing follows the "@" because these plugins have
      // no version.
      assert.sameDeepMembers(
        (yield* Fiber.join(reported)).map(({ data, location }): unknown => ({
          ...data,
          directory: location?.directory,
        })),
        [
          `Failed to install plugin ${address("empty")}@: ${missing}`,
          "Failed to install plugin file:///tmp/100%/plugin.js@: URI malformed",
          `Failed to load plugin ${address("broken.mjs")}: out of order`,
        ].map((message) => ({ error: { name: "UnknownError", data: { message } }, directory })),
      )
    }).pipe(Effect.scoped, machine.inProject, machine.provide)
    // These two are expected in the log, in load order, rather than among the reports above.
    const failures = machine.log.filter((line) => line.includes(`"failed to load plugin"`))
    assert.lengthOf(failures, 2)
    assert.include(failures[0], `path=${address("nameless.mjs")}`)
    assert.include(failures[1], `error="Plugin export is not a function"`)
  }),
)

live("a plugin that waits for ever is left out, and the next directory doesn't wait for it again", () =>
  Effect.gen(function* () {
    // The first never finishes loading, as its module waits at the top level; the second loads,
    // but its server function never answers.
    const machine = yield* machineWith({
      internal: [{ name: "own", server: () => ({}) }],
      plugins: {
        "never.mjs": `await new Promise(() => {})`,
        "self.mjs": `export default { id: "self", server: () => new Promise(() => {}) }`,
      },
    })
    yield* Effect.gen(function* () {
      const events = yield* EventV2.Service
      const errors = events.subscribe(SessionError).pipe(Stream.take(1), Stream.runCollect)
      const reported = yield* Effect.forkScoped(errors, { startImmediately: true })
      // The first round gives up after 2 seconds. The second allows 1000, so it would visibly hang
      // if it waited for either plugin again. Disposal in between makes list start everything
      // anew.
      for (const seconds of [2, 1000]) {
        const hooks = yield* Effect.provideService(Plugin.use.list(), Patience, seconds)
        assert.lengthOf(hooks, 1)
        yield* Effect.promise(() => disposeInstance(machine.directory))
      }
      const message = `Failed to load plugin ${machine.address("never.mjs")}: took longer than 2 seconds`
      assert.deepStrictEqual((yield* Fiber.join(reported))[0]?.data.error, { name: "UnknownError", data: { message } })
    }).pipe(Effect.scoped, machine.inProject, machine.provide)
    const told = machine.log.join("\n")
    // The plugin whose server function hangs is looked for in the log, while the one that hangs on
    // loading is reported as an event.
    assert.include(told, `waiting for="plugin ${machine.address("self.mjs")}"`)
    assert.include(told, `error="took longer than 2 seconds"`)
  }),
)

live("the environment can do without the engine's own plugins, or without all others", () =>
  Effect.gen(function* () {
    const counts = yield* Effect.forEach([{}, { disableDefaultPlugins: true }, { pure: true }], (flags) =>
      Effect.gen(function* () {
        const internal = [1, 2].map((place) => ({ name: `own ${place}`, server: () => ({}) }))
        const machine = yield* machineWith({ internal, flags, plugins: { "a.mjs": recorder() } })
        return (yield* Plugin.use.list().pipe(machine.inProject, machine.provide)).length
      }),
    )
    // With two internal plugins and one file, no switch gives 2 + 1 = 3, disableDefaultPlugins
    // leaves the file, and pure leaves the internal two. Plugins without hooks count too.
    assert.deepStrictEqual(counts, [3, 1, 2])
  }),
)
