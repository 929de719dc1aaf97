/*
 * Checks which formatters are chosen for a project and what they do to a file. Most tests open a
 * folder with a configuration and call Format inside it, with small Node scripts or shell stubs in
 * place of real formatters and a stub in place of the package registry. The services and the list
 * of requested packages are shared by all tests, while PATH is changed for single tests and put
 * back.
 */
import { assert, layer } from "@effect/vitest"
import { Effect, Fiber, Layer } from "effect"
import { TestClock } from "effect/testing"
import { chmodSync } from "node:fs"
import { setTimeout as sleep } from "node:timers/promises"
import { engineServices } from "../app/testing/engineServices.ts"
import * as Npm from "../package/Npm.ts"
import { openFolder } from "../project/testing/openFolder.ts"
import * as Format from "./Format.ts"

/**
 * Grows through all tests of the file. The count in the last test holds only as long as no earlier
 * one asks for prettier.
 */
const asked: Array<string> = []

/** A registry that has only one of the packages. */
const packages = Layer.succeed(Npm.Service, {
  // A test that came to need this would hang rather than pass by accident.
  add: () => Effect.never,
  install: () => Effect.void,
  which: (name) =>
    Effect.sync(() => {
      asked.push(name)
      return name === "@biomejs/biome" ? "/packages/biome" : undefined
    }),
})

/**
 * JSON leaves out undefined, so openWith(undefined) writes a configuration without any formatter
 * setting.
 */
const openWith = (formatter: unknown, files: Readonly<Record<string, string>> = {}) =>
  openFolder({ "tessaret.json": JSON.stringify({ formatter }), ...files })

const names = (statuses: ReadonlyArray<Format.Status>) => statuses.map(({ name }) => name)

/** Runs this over the text of the file, which is its last argument. */
const script = (code: string) => [
  process.execPath,
  "-e",
  `const fs = require("fs"), file = process.argv.at(-1), text = fs.readFileSync(file, "utf8"); ${code}`,
  "$FILE",
]

/** The programs that are installed, and no others. */
const withPrograms = Effect.fnUntraced(function* (programs: Readonly<Record<string, string>>) {
  // Each program is a shell script in a folder that becomes the whole PATH, so nothing installed
  // on the machine can change the outcome. The scripts still run, because their first line gives
  // the full path of the shell.
  const folder = yield* openFolder(
    Object.fromEntries(Object.entries(programs).map(([name, code]) => [name, `#!/bin/sh\n${code}\n`])),
  )
  // A file that can't be executed wouldn't count as an installed program.
  for (const name of Object.keys(programs)) chmodSync(folder.path(name), 0o755)
  const before = process.env["PATH"]
  process.env["PATH"] = folder.root
  // The environment belongs to the whole process, so the old PATH has to return when the test's
  // scope closes, also after a failure.
  yield* Effect.addFinalizer(() => Effect.sync(() => void (process.env["PATH"] = before)))
})

layer(engineServices([Format.node], [[Npm.node, packages]]))("formatters", (it) => {
  it.effect("put a file in order one after the other, in its directory and with their settings", () =>
    Effect.gen(function* () {
      const extensions = [".x"]
      // The file's name has spaces and "$&", which a plain string replacement would read as the
      // matched text. The formatters find their file only if the name reaches them whole.
      const { inside, path, read } = yield* openWith(
        {
          first: {
            command: script(`fs.writeFileSync(file, text + process.env.WORD)`),
            extensions,
            environment: { WORD: " one" },
          },
          missing: { command: ["/no/such/formatter", "$FILE"], extensions },
          second: {
            command: script(
              `fs.writeFileSync(file, text + " " + (fs.realpathSync(".") === fs.realpathSync(require("path").dirname(file))))`,
            ),
            extensions,
          },
        },
        { "a $& b.x": "text", "a.y": "text" },
      )
      assert.isTrue(yield* inside(Format.use.file(path("a $& b.x"))))
      // The first adds " one" from its environment, the missing program is passed over, and the
      // second adds " true" because it runs in the file's directory.
      assert.strictEqual(read("a $& b.x"), "text one true")
      // No formatter takes this extension, so nothing runs and the answer is false.
      assert.isFalse(yield* inside(Format.use.file(path("a.y"))))
    }),
  )

  // Each case is a script and the text that must remain. A file that is cut short with exit code
  // 2, removed or emptied gets its old text back. Exit code 1 alone doesn't undo the work:
  // "better" stays.
  it.effect.each([
    ["leaves half a file", `fs.writeFileSync(file, "te"); process.exit(2)`, "text"],
    ["takes the file away", `fs.unlinkSync(file)`, "text"],
    ["leaves nothing", `fs.writeFileSync(file, "")`, "text"],
    ["has left something to do", `fs.writeFileSync(file, "better"); process.exit(1)`, "better"],
  ] as const)("cost no text when one %s", ([, code, expected]) =>
    Effect.gen(function* () {
      const own = { command: script(code), extensions: [".x"] }
      const { inside, path, read } = yield* openWith({ own }, { "a.x": "text" })
      assert.isTrue(yield* inside(Format.use.file(path("a.x"))))
      assert.strictEqual(read("a.x"), expected)
    }),
  )

  /** A formatter that has written half a file and goes no further. */
  const hang = Effect.gen(function* () {
    // The interval keeps the process alive after it has written "te", the damaged state that the
    // next two tests start from.
    const own = { command: script(`fs.writeFileSync(file, "te"); setInterval(() => {}, 1000)`), extensions: [".x"] }
    const { inside, path, read } = yield* openWith({ own }, { "a.x": "text" })
    const format = inside(Format.use.file(path("a.x")))
    const first = yield* Effect.forkChild(format)
    // Waits with Node's own timer for the real process. Effect's sleep would wait on the test
    // clock, which moves only when a test moves it.
    while (read("a.x") !== "te") yield* Effect.promise(() => sleep(20))
    // The effect itself is handed out along with its first run, so that a test can format the same
    // file again.
    return { first, format, read }
  })

  it.effect("cost no text when the user stops the agent", () =>
    Effect.gen(function* () {
      const { first, read } = yield* hang
      // Interrupting waits until the fiber has ended with its cleanup, so the old text must be
      // back by the next line.
      yield* Fiber.interrupt(first)
      assert.strictEqual(read("a.x"), "text")
    }),
  )

  it.effect("hold up one edit when they hang, and not the next ones", () =>
    Effect.gen(function* () {
      const { first, format, read } = yield* hang
      // Moves the test clock past the time limit without waiting. The first run then ends with
      // true and the old text, and the second gives false, as the formatter that hung isn't tried
      // again.
      yield* TestClock.adjust("30 seconds")
      assert.isTrue(yield* Fiber.join(first))
      assert.strictEqual(read("a.x"), "text")
      assert.isFalse(yield* format)
    }),
  )

  it.effect("are those that the configuration leaves, its own last", () =>
    Effect.gen(function* () {
      const listed = (formatter: unknown) =>
        Effect.flatMap(openWith(formatter), ({ inside }) => Effect.map(inside(Format.use.status()), names))
      const all = yield* listed(true)
      // The number of built-in formatters; it changes with every one added or removed.
      assert.strictEqual(all.length, 26)
      assert.deepStrictEqual(yield* listed(undefined), [])
      // Turning uv off takes ruff away too, even though ruff has a command here. An empty entry
      // leaves gofmt as it was, so 26 - 2 + 1 = 25 names remain.
      assert.deepStrictEqual(
        yield* listed({ own: { command: ["own"] }, uv: { disabled: true }, ruff: { command: ["ruff"] }, gofmt: {} }),
        [...all.filter((name) => !["uv", "ruff"].includes(name)), "own"],
      )
    }),
  )

  // Another program may also be called air, so a stub has to answer --help with this line to be
  // taken for the formatter.
  const help = `[ "$1" = --help ] && echo "Air: R language server and formatter"`
  // Each case gives a title, the installed programs with their shell code, the project's files and
  // the formatters expected to be enabled, in order. In the first, both programs are installed but
  // only one has its settings file, so only that one counts. Damaged manifests must not keep gofmt
  // from being found.
  it.effect.each<[string, Record<string, string>, Record<string, string>, ReadonlyArray<string>]>([
    ["a project's settings", { "clang-format": "", ocamlformat: "" }, { ".clang-format": "" }, ["clang-format"]],
    ["uv alone", { uv: "exit 0" }, { "ruff.toml": "" }, ["uv"]],
    ["ruff before uv", { uv: "exit 0", ruff: "" }, { "requirements.txt": "ruff==1" }, ["ruff"]],
    ["uv that can't format", { uv: "exit 2", ruff: "" }, {}, []],
    ["the right air", { air: help }, {}, ["air"]],
    ["another air", { air: "echo Live reload" }, {}, []],
    [
      "a package of the project",
      {},
      { "biome.jsonc": "", "composer.json": `{"require-dev":{"laravel/pint":"1"}}` },
      ["pint", "biome"],
    ],
    ["a damaged manifest", { gofmt: "" }, { "package.json": "{", "composer.json": "null" }, ["gofmt"]],
  ])("are found by what is installed and used: %s", ([, programs, files, expected]) =>
    Effect.gen(function* () {
      yield* withPrograms(programs)
      const { inside } = yield* openWith(true, files)
      // The status also lists formatters that can't be used here, so the names alone would say
      // nothing.
      const enabled = (yield* inside(Format.use.status())).filter((status) => status.enabled)
      assert.deepStrictEqual(names(enabled), expected)
    }),
  )

  it.effect("aren't asked for again at each edit when the registry doesn't give them", () =>
    Effect.gen(function* () {
      const { inside, path } = yield* openWith(true, {
        "package.json": `{"devDependencies":{"prettier":"3"}}`,
        "a.ts": "",
      })
      // The project asks for prettier, but the registry stub knows only biome, so no edit is
      // formatted. One request for three edits shows that the failed search is remembered.
      for (let edit = 0; edit < 3; edit++) assert.isFalse(yield* inside(Format.use.file(path("a.ts"))))
      assert.strictEqual(asked.filter((name) => name === "prettier").length, 1)
    }),
  )
})
