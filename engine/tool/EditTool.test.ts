import { assert, describe, layer } from "@effect/vitest"
import { Deferred, Effect, Fiber, Layer } from "effect"
import { symlinkSync } from "node:fs"
import * as FileEvent from "../file/FileEvent.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Format from "../lsp/Format.ts"
import * as LSP from "../lsp/LSP.ts"
import { serversWith } from "../lsp/testing/serversWith.ts"
import { openFolder, openRepository } from "../project/testing/openFolder.ts"
import { EditTool } from "./EditTool.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { messageOf } from "./testing/messageOf.ts"
import { run, toolCall, toolServices } from "./testing/toolCall.ts"
import { WriteTool } from "./WriteTool.ts"

const edit = (filePath: string, oldString: string, newString: string, context = toolCall().context) =>
  run(EditTool, { filePath, oldString, newString }, context)

const write = (filePath: string, content: string, context = toolCall().context) =>
  run(WriteTool, { filePath, content }, context)

/** A user who thinks until `answer` is opened. */
const thinking = Effect.gen(function* () {
  const [asked, answer] = [yield* Deferred.make<void>(), yield* Deferred.make<void>()]
  const ask = () => Effect.andThen(Deferred.succeed(asked, undefined), Deferred.await(answer))
  return {
    context: toolCall({ ask }).context,
    asked: Deferred.await(asked),
    answer: Deferred.succeed(answer, undefined),
  }
})

/** Shouts, and loses byte-order marks. */
const formatter = Layer.effect(
  Format.Service,
  Effect.map(FSUtil.Service, (files) => ({
    init: () => Effect.void,
    status: () => Effect.succeed([]),
    file: (path) =>
      path.endsWith(".loud")
        ? Effect.as(
            Effect.orDie(
              Effect.flatMap(files.readFileString(path), (text) => files.writeFileString(path, text.toUpperCase())),
            ),
            true,
          )
        : Effect.succeed(false),
  })),
)

const problem = (message: string, severity = 1) => {
  const position = { line: 1, character: 2 }
  return { message, severity, range: { start: position, end: position } }
}

const services = toolServices([FSUtil.node, FileChanges.node, LSP.node, EventV2Bridge.node], undefined, [
  Format.node,
  Layer.provide(formatter, FSUtil.layer),
])

layer(services)("the tools that change one file", (it) => {
  const heard = Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    const found: Array<unknown> = []
    const listener = events.listen(({ type, data }) => Effect.sync(() => void found.push([type, data.event])))
    yield* Effect.asVoid(Effect.acquireRelease(listener, (stop) => stop))
    return found
  })

  it.effect("show the change before they make it, and tell of it", () =>
    Effect.gen(function* () {
      const { inside, path, read } = yield* openRepository({ "sub/a.txt": "    one\n    two\n" }, "sub")
      const events = yield* heard
      const { context, asked, told } = toolCall()
      const { title, output, metadata } = yield* inside(edit("a.txt", "two", "three\n    four", context))
      assert.strictEqual(read("sub/a.txt"), "    one\n    three\n    four\n")
      const file = path("sub/a.txt")
      const [{ metadata: shown, ...request }] = asked as [(typeof asked)[0]]
      assert.deepStrictEqual(request, { permission: "edit", patterns: ["sub/a.txt"], always: ["*"] })
      assert.strictEqual(shown["filepath"], file)
      assert.include(String(shown["diff"]), "@@ -1,2 +1,3 @@\n one\n-two\n+three\n+four\n")
      const filediff = { file, patch: shown["diff"], additions: 2, deletions: 1 }
      assert.deepStrictEqual<unknown>(told, [{ metadata: { filediff, diagnostics: {} } }])
      assert.deepStrictEqual([title, output], ["sub/a.txt", "Edit applied successfully."])
      assert.deepStrictEqual<unknown>(metadata["filediff"], filediff)
      assert.deepStrictEqual(events, [
        [FileEvent.Edited.type, undefined],
        [FileEvent.Updated.type, "change"],
      ])
    }),
  )

  it.effect("create a file with its folders", () =>
    Effect.gen(function* () {
      const { inside, path, files } = yield* openFolder()
      const events = yield* heard
      yield* inside(edit("x/a b.txt", "", "a\r\n"))
      const { output, metadata } = yield* inside(write("y/'$ü\n.txt", "\ufeffb"))
      assert.strictEqual(output, "Wrote file successfully.")
      assert.deepStrictEqual<unknown>(
        { ...metadata, truncated: false },
        { diagnostics: {}, filepath: path("y/'$ü\n.txt"), exists: false, truncated: false },
      )
      assert.deepStrictEqual(files(), { "x/a b.txt": "a\r\n", "y/'$ü\n.txt": "\xef\xbb\xbfb" })
      assert.deepStrictEqual(
        events.filter((_, index) => index % 2),
        [
          [FileEvent.Updated.type, "add"],
          [FileEvent.Updated.type, "add"],
        ],
      )
      assert.include(
        yield* inside(messageOf(edit("x/a b.txt", "", "b"))),
        "use write for an intentional full-file replacement",
      )
    }),
  )

  it.effect("leave every byte alone that isn't meant", () =>
    Effect.gen(function* () {
      const { inside, files } = yield* openFolder({ "crlf.txt": "\ufeffa\r\nb\r\nc\n\0", "old.txt": "\ufeffa" })
      yield* inside(edit("crlf.txt", "a\nb", "1\n2"))
      yield* inside(write("old.txt", "b"))
      assert.deepStrictEqual(files(), { "crlf.txt": "\xef\xbb\xbf1\r\n2\r\nc\n\0", "old.txt": "\xef\xbb\xbfb" })
    }),
  )

  it.effect("don't change a part of what is no text", () =>
    Effect.gen(function* () {
      const latin = Buffer.from("caf\xe9 one", "latin1")
      const { inside, files, path } = yield* openFolder({ "latin.txt": latin })
      assert.match(yield* inside(messageOf(edit("latin.txt", "one", "two"))), /not UTF-8 text/)
      assert.strictEqual(files()["latin.txt"], "caf\xe9 one")
      assert.strictEqual(yield* inside(messageOf(edit(".", "a", "b"))), `Path is a directory, not a file: ${path(".")}`)
      assert.strictEqual(yield* inside(messageOf(edit("no.txt", "a", "b"))), `File ${path("no.txt")} not found`)
    }),
  )

  describe("while the user thinks about a change", () => {
    it.effect("nobody's work is lost", () =>
      Effect.gen(function* () {
        const { inside, write: save, read, path } = yield* openFolder({ "a.txt": "a", "b.txt": "b" })
        const editing = yield* thinking
        const edited = yield* Effect.forkChild(inside(messageOf(edit("a.txt", "a", "x", editing.context))))
        const creating = yield* thinking
        const created = yield* Effect.forkChild(inside(messageOf(write("new.txt", "x", creating.context))))
        yield* Effect.all([editing.asked, creating.asked])
        save({ "a.txt": "a, by hand", "new.txt": "by hand" })
        yield* Effect.all([editing.answer, creating.answer])
        assert.strictEqual(yield* Fiber.join(edited), `File has changed since it was read: ${path("a.txt")}`)
        assert.strictEqual(yield* Fiber.join(created), `File exists already: ${path("new.txt")}`)
        assert.deepStrictEqual([read("a.txt"), read("new.txt")], ["a, by hand", "by hand"])
      }),
    )

    it.effect("other changes of the file wait, whatever name they use", () =>
      Effect.gen(function* () {
        const { inside, read, path } = yield* openFolder({ "a.txt": "one two three" })
        symlinkSync("a.txt", path("link.txt"))
        const first = yield* thinking
        const changes = yield* Effect.forkChild(
          Effect.all(
            [
              inside(edit("a.txt", "one", "1", first.context)),
              Effect.andThen(first.asked, inside(edit("link.txt", "two", "2"))),
            ],
            { concurrency: 2 },
          ),
        )
        yield* first.asked
        yield* first.answer
        yield* Fiber.join(changes)
        assert.strictEqual(read("a.txt"), "1 2 three")
      }),
    )

    it.effect("it can be given up, and the file is free again", () =>
      Effect.gen(function* () {
        const { inside, read } = yield* openFolder({ "a.txt": "a" })
        const user = yield* thinking
        const change = yield* Effect.forkChild(inside(edit("a.txt", "a", "b", user.context)))
        yield* user.asked
        yield* Fiber.interrupt(change)
        assert.strictEqual(read("a.txt"), "a")
        yield* inside(edit("a.txt", "a", "c"))
        assert.strictEqual(read("a.txt"), "c")
      }),
    )
  })

  it.effect("have the file formatted, with its byte-order mark", () =>
    Effect.gen(function* () {
      const { inside, files } = yield* openFolder({ "a.loud": "\ufeffA B\n" })
      const { metadata } = yield* inside(edit("a.loud", "B", "c"))
      assert.include((metadata["filediff"] as { readonly patch: string }).patch, "+A C\n")
      yield* inside(write("b.loud", "\ufeffb"))
      assert.deepStrictEqual(files(), { "a.loud": "\xef\xbb\xbfA C\n", "b.loud": "\xef\xbb\xbfB" })
    }),
  )

  it.effect("tell the model of the errors that it made", () =>
    Effect.gen(function* () {
      const { inside, path } = yield* openFolder({ "a.txt": "a" })
      const others = Array.from({ length: 7 }, (_, index) => [`/other/${index}`, [problem("bad")]] as const)
      const diagnostics = {
        "/calm": [problem("hm", 2)],
        ...Object.fromEntries(others),
        [path("a.txt")]: [problem("worse")],
      }
      const servers = serversWith({ diagnostics: () => Effect.succeed(diagnostics) })
      const own = `\n\nLSP errors detected in this file, please fix:\n<diagnostics file="${path("a.txt")}">\nERROR [2:3] worse\n</diagnostics>`
      const edited = yield* Effect.provide(inside(edit("a.txt", "a", "b")), servers)
      assert.strictEqual(edited.output, `Edit applied successfully.${own}`)
      const written = yield* Effect.provide(inside(write("a.txt", "c")), servers)
      assert.isTrue(written.output.endsWith(own))
      assert.deepStrictEqual(
        written.output
          .match(/LSP errors detected in other files:\n<diagnostics file="\/other\/\d/g)
          ?.map((line) => line.at(-1)),
        ["0", "1", "2", "3", "4"],
      )
    }),
  )
})
