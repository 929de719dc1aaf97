/*
 * Runs whole scripts through the tool against a mocked MCP service and mocked plugins, then checks
 * the output, attachments, questions, hooks and call records that come back. The agent, the
 * server's tools and the list of hooks are shared by the scripts, while each run gets a folder and
 * a session of its own. The tables at the end need none of these services: they check directly how
 * tool keys are split into namespaces and how an MCP answer becomes a script's value.
 */
import { assert, it, layer } from "@effect/vitest"
import { Cause, Effect, Exit, Layer, References } from "effect"
import * as MCP from "../../mcp/MCP.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import { openFolder } from "../../project/testing/openFolder.ts"
import * as Session from "../../session/Session.ts"
import type * as Tool from "../Tool.ts"
import { agentOf, run, toolCall, toolServices } from "../testing/toolCall.ts"
import { projectMcpResult } from "./projectMcpResult.ts"
import { RivuZidiTool } from "./RivuZidiTool.ts"
import { groupByServer } from "./serverTools.ts"

const image = { type: "image", mimeType: "image/png", data: "AAAA" }

/**
 * The server's name has a space, whereas the keys below begin with my_shop, which is also the
 * namespace that scripts use.
 */
const entry = (name: string): MCP.McpToolEntry => ({
  server: "my shop",
  def: { name, inputSchema: { type: "object" } },
})

/**
 * Keyed by the tool's own name. The mocked service builds its list of tools from these keys, so a
 * new answer here is a new tool for the scripts.
 */
const answers: Readonly<Record<string, (args: unknown) => Effect.Effect<MCP.CallResult, MCP.McpError>>> = {
  rows: () =>
    Effect.succeed({
      content: [],
      structuredContent: Array.from({ length: 100_000 }, (_, id) => ({ id, city: `city ${id % 7}`, sum: 2 })),
    }),
  picture: () => Effect.succeed({ content: [image, image] }),
  // Two of these together must exceed what may be attached, while one alone must fit.
  poster: () => Effect.succeed({ content: [{ ...image, data: "A".repeat(15_000_000) }] }),
  // Returns its arguments as text, which makes visible what plugins did to them on the way.
  echo: (args) => Effect.succeed({ content: [{ type: "text", text: JSON.stringify(args) }] }),
  broken: () => new MCP.McpError({ message: "out of stock" }),
  // Never ends by itself, so only a cancellation or a time limit can finish a script that awaits
  // it.
  silent: () => Effect.never,
  hidden: () => Effect.die("nobody may call this"),
}

const servers = Layer.mock(MCP.Service, {
  clients: () => Effect.succeed({ "my shop": { getServerCapabilities: () => undefined } }),
  tools: () => Effect.succeed(Object.fromEntries(Object.keys(answers).map((name) => [`my_shop_${name}`, entry(name)]))),
  callTool: ({ def }, args) => answers[def.name]!(args),
})

/**
 * Shared by all tests of this file, so a test that reads it has to empty it first.
 */
const hooked: Array<unknown> = []

const plugins = Layer.mock(Plugin.Service, {
  list: () => Effect.succeed([]),
  trigger: (name, input, output) =>
    Effect.sync(() => {
      if (name.startsWith("tool.execute")) hooked.push([name, (input as { callID: string }).callID])
      // Changes the arguments in place, as the output object itself is handed back.
      if (name === "tool.execute.before") Object.assign((output as { args: object }).args, { seen: true })
      return output
    }),
})

/**
 * The broad rule allows everything, and the one after it takes my_shop_hidden away again, so that
 * scripts shouldn't even find it among the tools.
 */
const agent = agentOf("build", {
  permission: [
    { permission: "*", pattern: "*", action: "allow" },
    { permission: "my_shop_hidden", pattern: "*", action: "deny" },
  ],
})

/**
 * The ids 0, 7, … 99995 belong to "city 0". These are 14286 rows with a sum of 2 each, hence the
 * 28572 expected below.
 */
const group = `
  const sums = {}
  for (const { city, sum } of await tools.my_shop.rows({})) sums[city] = (sums[city] ?? 0) + sum
  return sums["city 0"]`

/**
 * The tool publishes metadata when a call starts, so aborting there stops the script once its
 * first call is recorded. Aborting before the run would take the early way out, without any call.
 */
const stoppedByFirstCall = () => {
  const controller = new AbortController()
  return {
    abort: controller.signal,
    metadata: () => Effect.sync(() => controller.abort(new Error("stopped"))),
  }
}

const services = Layer.provideMerge(
  toolServices([Session.node], [agent], [MCP.node, servers], [Plugin.node, plugins]),
  Layer.succeed(References.MinimumLogLevel, "None"),
)

// Without the test services the clock is the real one, so timers fire by themselves.
layer(services, { excludeTestServices: true })("the tool for scripts", (it) => {
  // The session must exist, because the tool looks up its permissions by the ID. The exit is kept
  // as a value, which lets a test look at a failure; resultOf below unwraps it and so fails the
  // test instead.
  const call = Effect.fnUntraced(function* (code: string, changes: Partial<Tool.Context> = {}) {
    const { inside } = yield* openFolder({})
    const { id: sessionID } = yield* inside(Session.use.create({}))
    const told = toolCall({ sessionID, ...changes })
    const tool = run(RivuZidiTool, { code }, told.context).pipe(Effect.provide([servers, plugins]))
    return { ...told, exit: yield* Effect.exit(inside(tool)) }
  })

  const resultOf = Effect.fnUntraced(function* (code: string, changes?: Partial<Tool.Context>) {
    const { exit, ...told } = yield* call(code, changes)
    return { ...told, result: yield* exit }
  })

  // Strings come out as they are and other values as indented JSON. An empty string leaves only
  // the logs, without blank lines before them.
  it.effect.each<[string, string]>([
    ["return", "null"],
    ["return 'plain'", "plain"],
    ["return { a: 1 }", '{\n  "a": 1\n}'],
    ["console.log('one'); console.log('two'); return ''", "Logs:\none\ntwo"],
    ["console.log('one'); return 'text'", "text\n\nLogs:\none"],
    [group, "28572"],
    ["return Object.keys(tools.my_shop).includes('hidden')", "false"],
    ["return (await tools.$rivuzidi.search({ query: 'tools.my_shop.echo' })).items[0].path", "tools.my_shop.echo"],
    ["try { await tools.$rivuzidi.search({ query: 'a '.repeat(1e6) }) } catch { return 'too long' }", "too long"],
    ["try { await tools.my_shop.broken({}) } catch (error) { return error.message }", "out of stock"],
  ])("answers %s", ([code, output]) =>
    Effect.gen(function* () {
      const { result } = yield* resultOf(code)
      assert.strictEqual(result.output, output)
    }),
  )

  it.effect("asks for each call, between the hooks of plugins, and shows them all", () =>
    Effect.gen(function* () {
      hooked.length = 0
      const { result, asked } = yield* resultOf(
        "const pictures = await tools.my_shop.picture({}); return [pictures, await tools.my_shop.echo({ id: 1 })]",
      )
      // The echo contains "seen" because the hook ran before the call. The record further down
      // lacks it, as it was made from the script's own input before the hook.
      assert.deepStrictEqual(JSON.parse(result.output), ["[2 images attached to the result]", '{"id":1,"seen":true}'])
      assert.strictEqual(result.attachments?.length, 2)
      assert.deepStrictEqual(
        asked.map(({ permission }) => permission),
        ["my_shop_picture", "my_shop_echo"],
      )
      // Both calls share the counter of one script, so their IDs are call/1 and call/2 although
      // the tools differ.
      assert.deepStrictEqual(hooked, [
        ["tool.execute.before", "call/1"],
        ["tool.execute.after", "call/1"],
        ["tool.execute.before", "call/2"],
        ["tool.execute.after", "call/2"],
      ])
      assert.deepStrictEqual(result.metadata["toolCalls"], [
        { tool: "my_shop.picture", status: "completed" },
        { tool: "my_shop.echo", status: "completed", input: { id: 1 } },
      ])
    }),
  )

  it.effect("shows of long inputs only as much as can be stored again and again", () =>
    Effect.gen(function* () {
      // The first input is long enough to be cut to its beginning. Each of the others takes 1011
      // characters as JSON, so all 100 would come to 101100, well above the 70000 allowed below.
      // Some must therefore lose their input, though no call may go missing.
      const { result } = yield* resultOf(`
        await tools.my_shop.echo({ note: "x".repeat(3000) })
        for (let i = 0; i < 100; i++) await tools.my_shop.echo({ note: "x".repeat(1000) })`)
      const calls = result.metadata["toolCalls"] as ReadonlyArray<{ readonly input?: object }>
      assert.match(JSON.stringify(calls[0]?.input), /^\{"input":"\{\\"note\\":\\"x+…"\}$/)
      assert.lengthOf(calls, 101)
      assert.isBelow(JSON.stringify(calls).length, 70_000)
    }),
  )

  it.effect("keeps no more files than fit into a message", () =>
    Effect.gen(function* () {
      const { result } = yield* resultOf(`
        const poster = () => tools.my_shop.poster({})
        return (await Promise.allSettled([poster(), poster(), poster()])).map(({ status }) => status)`)
      // The size of a refused file stays in the sum, so the third is refused as well. The refusals
      // reach the script as rejected promises and don't end it.
      assert.deepStrictEqual(JSON.parse(result.output), ["fulfilled", "rejected", "rejected"])
      assert.strictEqual(result.attachments?.length, 1)
    }),
  )

  it.effect("fails with the reason and what may help", () =>
    Effect.gen(function* () {
      const { exit } = yield* call("console.log('so far'); await tools.my_shop.nothing({})")
      if (Exit.isSuccess(exit)) return assert.fail("It didn't fail")
      assert.strictEqual(
        (Cause.squash(exit.cause) as Error).message,
        "Unknown tool 'my_shop.nothing'.\nUse tools.$rivuzidi.search({ query }) to find available described tools.\n\nLogs:\nso far",
      )
    }),
  )

  it.effect("tells what it had begun when it is cancelled", () =>
    Effect.gen(function* () {
      const { result } = yield* resultOf("await tools.my_shop.silent({})", stoppedByFirstCall())
      // A cancellation is an ordinary result with an error mark, not a failure, so resultOf can
      // unwrap it.
      assert.strictEqual(result.output, "Execution cancelled.")
      assert.deepInclude(result.metadata, { error: true })
      assert.strictEqual((result.metadata["toolCalls"] as ReadonlyArray<unknown>).length, 1)
    }),
  )
})

// The longest matching server wins: a_b_x belongs to a_b, not to a. Without a known server the key
// is split at its underscore, and a key that has none serves as both names.
it.each([
  [["a", "a_b"], "a_b_x", "a_b", "x"],
  [["a", "a_b"], "a_y", "a", "y"],
  [[], "z_q", "z", "q"],
  [[], "alone", "alone", "alone"],
])("with the servers %j, %s is in the namespace %s as %s", (servers, key, server, local) => {
  // The entry itself says "my shop" and "x", so names such as "a" and "y" can only come from the
  // key.
  const [found] = [...groupByServer({ [key]: entry("x") }, servers).values()].flat()
  assert.deepInclude(found, { server, local })
})

const blob = (uri: string) => ({ type: "resource", resource: { uri, blob: "AAAA", mimeType: "application/pdf" } })

// Structured content takes the place of the notice about files, but the files are still collected.
// A file name comes from the last part of the path, without the query or a closing slash, and
// "///" yields none. Content of an unknown type adds nothing to the text.
it.each<[MCP.CallResult, unknown, ReadonlyArray<string | undefined>]>([
  [{ content: [] }, null, []],
  [{ content: [image], structuredContent: { a: 1 } }, { a: 1 }, [undefined]],
  [{ content: [image] }, "[1 image attached to the result]", [undefined]],
  [{ content: [image, blob("file:///a/b.pdf/?x=/1")] }, "[2 files attached to the result]", [undefined, "b.pdf"]],
  [{ content: [blob("///")] }, "[1 file attached to the result]", [undefined]],
  [
    {
      content: [{ type: "text", text: "one" }, { type: "resource_link", name: "two", uri: "x:y" }, { type: "new" }],
    },
    "one\ntwo: x:y",
    [],
  ],
])("a script gets of %j: %j", (answer, expected, names) => {
  const files: Array<Tool.Attachment> = []
  assert.deepStrictEqual(
    projectMcpResult(answer, (file) => files.push(file)),
    expected,
  )
  assert.deepStrictEqual(
    files.map(({ filename }) => filename),
    names,
  )
})
