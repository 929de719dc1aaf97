import { execFileSync } from "node:child_process"
import { Effect } from "effect"
import { expect, it, vi } from "vitest"
import { parse } from "./parse.ts"

const program = `
  import { setTimeout as pause } from "node:timers/promises"
  import { Effect } from "effect"
  import { parse } from ${JSON.stringify(import.meta.resolve("./parse.ts"))}
  const line = "for f in *.txt; do cat $f | grep -v a > /tmp/$f || true; done"
  for (let count = 0; count < 400; count++) await Effect.runPromise(Effect.scoped(parse(line, false)))
  // What was begun meanwhile goes on in the background.
  let before
  do {
    before = process.cpuUsage()
    await pause(500)
  } while (process.cpuUsage(before).user > 50_000)
  console.log(process.resourceUsage().maxRSS)
`

it("an engine that reads many command lines stays small", () => {
  const args = ["--input-type=module", "--eval", program]
  const kilobytes = Number(execFileSync(process.execPath, args, { cwd: import.meta.dirname, encoding: "utf8" }))
  // It takes 125 MB, up to 320 while all cores are busy, and from 575 on where the grammars are optimised.
  expect(kilobytes).toBeLessThan(450_000)
})

it("a line without sense is given up before it keeps the engine for long, and the next one is read", async () => {
  const commandsIn = (line: string) =>
    Effect.runPromise(Effect.scoped(Effect.map(parse(line, false), (root) => root.descendantsOfType("command").length)))
  let now = performance.now()
  const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 10_000))
  await expect(commandsIn(`rm $(${"a(b)".repeat(500)}`)).rejects.toThrow("Failed to parse command")
  clock.mockRestore()
  expect(await commandsIn("ls; rm a")).toBe(2)
})
