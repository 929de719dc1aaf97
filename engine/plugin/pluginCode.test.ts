/*
 * Checks that an uncaught error is put down to the plugin that set it off, and that a starting
 * plugin can't wait forever for the engine. The first test needs a child process, because the
 * engine's own error must end it.
 */
import { assert, it } from "@effect/vitest"
import { spawnSync } from "node:child_process"
import { withoutCircle, startPlugin } from "./pluginCode.ts"

it("an error that a plugin's timer throws doesn't end the engine, one of the engine does", () => {
  const address = new URL("pluginCode.ts", import.meta.url).href
  const throwing = (message: string) => `() => { throw new Error("${message}") }`
  const plugin = `data:text/javascript,setTimeout(${throwing("while loading")}, 10)`
  // The error at 150 ms ends the process, so the line due at 1000 ms must not appear.
  const engine = `
    import { runPlugin, surviveFailures } from ${JSON.stringify(address)}
    surviveFailures(({ message }, plugin) => console.log(plugin, message))
    await runPlugin("early", () => import(${JSON.stringify(plugin)}))
    runPlugin("late", () => setTimeout(${throwing("in a timer")}, 50))
    setTimeout(() => console.log("still here"), 100)
    setTimeout(${throwing("the engine's own")}, 150)
    setTimeout(() => console.log("never"), 1000)`
  const { stdout, stderr, status } = spawnSync(process.execPath, ["--input-type=module", "--eval", engine], {
    encoding: "utf8",
  })
  assert.strictEqual(stdout, "early while loading\nlate in a timer\nstill here\n")
  assert.include(stderr, "the engine's own")
  assert.notStrictEqual(status, 0)
})

it("a plugin that waits for the engine while it starts is told so, one that doesn't wait gets its answer", async () => {
  // Stays open during the first start, so only the 50 ms limit can end that request.
  const open = Promise.withResolvers<Response>()
  const ask = withoutCircle(() => open.promise, 50)
  const request = new Request("http://engine.test")
  const error = await startPlugin("waits", () => ask(request)).catch(String)
  assert.include(error, "the engine answers once its plugins have started")

  let answer: Promise<Response> | undefined
  // The start ends without waiting, so the limit at 50 ms finds the directory no longer held
  // closed, and the answer at 100 ms still arrives.
  await startPlugin("goes on", () => void (answer = ask(request)))
  setTimeout(() => open.resolve(new Response("open")), 100)
  assert.strictEqual(await (await answer)?.text(), "open")
})
