import { assert, describe, it } from "@effect/vitest"
import { execFileSync, spawn } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterEach, vi } from "vitest"
import * as Shell from "./Shell.ts"

afterEach(() => vi.unstubAllEnvs())

describe("the shell", () => {
  const shells = [
    ["sh", "/bin/bash", "/bin/sh"],
    ["/gone/zsh", "/bin/sh", "/bin/sh"],
    [undefined, "/bin/sh", "/bin/sh"],
  ] as const
  it.each(shells)(
    "is the configured one, or else that of the account: %j and %j give %s",
    (configured, own, chosen) => {
      vi.stubEnv("SHELL", own)
      vi.stubEnv("PATH", "/bin")
      assert.strictEqual(Shell.acceptable(configured), chosen)
      assert.strictEqual(Shell.preferred(configured), chosen)
    },
  )

  it("is one that there is, whatever is configured", () => {
    vi.stubEnv("SHELL", "")
    assert.match(Shell.preferred("/gone/fish"), /\/(ba|z)sh$/)
  })

  it("for the user may speak any language, the one for models may not", () => {
    const folder = mkdtempSync(join(tmpdir(), "shell-"))
    const fish = join(folder, "fish")
    writeFileSync(fish, "", { mode: 0o755 })
    vi.stubEnv("SHELL", "/bin/sh")
    assert.strictEqual(Shell.preferred(fish), fish)
    assert.strictEqual(Shell.acceptable(fish), "/bin/sh")
    rmSync(folder, { recursive: true })
  })

  it("is listed once by its name", () => {
    const names = Shell.list().map(({ name }) => name)
    assert.includeMembers(names, ["bash", "sh"])
    assert.lengthOf(new Set(names), names.length)
  })
})

describe("a command line in bash", () => {
  const runIn = (cwd: string, command: string) =>
    execFileSync("bash", [...Shell.args("/bin/bash", command, cwd)], { encoding: "utf8", env: { HOME: "/gone" } })

  it.each([
    ["pwd", "/usr\n"],
    [`for i in 1 2; do echo "$i"; done`, "1\n2\n"],
    [`echo '$HOME' "it's"\necho \\\\n`, "$HOME it's\n\\n\n"],
    ["alias greet='echo hi'\ngreet", "hi\n"],
  ])("means what it says: %s", (command, output) => {
    assert.strictEqual(runIn("/usr", command), output)
  })
})

describe("a process", () => {
  it("is stopped with its children, even if they ignore that", async () => {
    const script = "trap '' TERM; sleep 60 & echo $!; wait; sleep 60"
    const child = spawn("sh", ["-c", script], { detached: true, stdio: ["ignore", "pipe", "ignore"] })
    const exited = once(child, "exit")
    await once(child.stdout, "data")
    const closed = once(child.stdout, "close")
    await Shell.killTree(child)
    assert.deepStrictEqual(await exited, [null, "SIGKILL"])
    await closed
  })

  it("that has ended is left alone", async () => {
    const child = spawn("sleep", ["60"], { detached: true })
    await Shell.killTree(child, { exited: () => true })
    assert.isFalse(child.killed)
    const exited = once(child, "exit")
    await Shell.killTree(child)
    assert.deepStrictEqual(await exited, [null, "SIGTERM"])
  })
})
