/*
 * Runs the patch tool on real folders and compares files, questions, events and messages with what
 * is expected. `patch` and `replace` build the text, and `apply` runs it with a context whose
 * `asked` records the questions. The tests cover a patch with many kinds of change, sections that
 * build on one another, failures that must leave the folder as it was, links that lead out of the
 * folder, and patches that run at the same time.
 */
import { assert, describe, layer } from "@effect/vitest"
import { Effect } from "effect"
import { chmodSync, existsSync, mkdirSync, statSync, symlinkSync } from "node:fs"
import * as FileEvent from "../file/FileEvent.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as LSP from "../lsp/LSP.ts"
import { openFolder, openRepository } from "../project/testing/openFolder.ts"
import { ApplyPatchTool } from "./ApplyPatchTool.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { messageOf } from "./testing/messageOf.ts"
import { run, toolCall, toolServices } from "./testing/toolCall.ts"

const patch = (...lines: ReadonlyArray<string>) => ["*** Begin Patch", ...lines, "*** End Patch"].join("\n")

/**
 * The default context is made anew for each call; a test that looks at the questions passes its
 * own.
 */
const apply = (patchText: string, context = toolCall().context) => run(ApplyPatchTool, { patchText }, context)

/**
 * Gives lines to spread into `patch`, so that several sections fit in one patch.
 */
const replace = (file: string, from: string, to: string) => [`*** Update File: ${file}`, "@@", `-${from}`, `+${to}`]

layer(toolServices([FileChanges.node, LSP.node, EventV2Bridge.node]))("the patch tool", (it) => {
  it.effect("changes several files after one question", () =>
    Effect.gen(function* () {
      // `s` is the folder that the patch starts from: its `b` is `s/b` and its `../go` lands
      // beside `s`, while answers name files from the root. The BOM and CRLF of `s/a` aren't in
      // the patch and have to survive it.
      const { inside, path, files } = yield* openRepository(
        { "s/a": "\ufeffa\r\n", "s/b": "1\n2\n", "s/run": "x\n", c: "" },
        "s",
      )
      // The execute bits make it visible below that a moved file keeps its mode.
      chmodSync(path("s/run"), 0o755)
      const events: Array<unknown> = []
      const bridge = yield* EventV2Bridge.Service
      const listener = bridge.listen(({ type, data }) =>
        Effect.sync(() => void (type === FileEvent.Updated.type && events.push([data.event, data.file]))),
      )
      // Stops the listener when the test's scope closes.
      yield* Effect.asVoid(Effect.acquireRelease(listener, (stop) => stop))
      const { context, asked } = toolCall()
      // `d/new` needs a folder that doesn't exist yet. `empty` has no `+` lines and becomes a file
      // of no bytes.
      const text = patch(
        ...[...replace("a", "a", "A"), "*** Delete File: b", "*** Add File: d/new", "+n"],
        ...["*** Update File: run", "*** Move to: ../go", "@@", "-x", "+y", "*** Add File: empty"],
      )
      const { output, metadata } = yield* inside(apply(text, context))
      assert.strictEqual(output, "Success. Updated the following files:\nM s/a\nD s/b\nA s/d/new\nM go\nA s/empty")
      // Bytes show up as one character each, so the BOM reads as three.
      assert.deepStrictEqual(files(), {
        c: "",
        go: "y\n",
        "s/a": "\xef\xbb\xbfA\r\n",
        "s/d/new": "n\n",
        "s/empty": "",
      })
      assert.strictEqual(statSync(path("go")).mode & 0o777, 0o755)

      // The patterns hold both ends of the move, so five sections give six patterns, while
      // `filepath` below names the move by its source alone.
      const [{ metadata: shown, ...request }] = asked as [(typeof asked)[0]]
      const patterns = ["s/a", "s/b", "s/d/new", "s/run", "go", "s/empty"]
      assert.deepStrictEqual(request, { permission: "edit", patterns, always: ["*"] })
      assert.strictEqual(shown["filepath"], "s/a, s/b, s/d/new, s/run, s/empty")
      const entries = shown["files"] as ReadonlyArray<Readonly<Record<string, unknown>>>
      assert.deepStrictEqual(metadata["files"], entries)
      assert.strictEqual(shown["diff"], entries.map((entry) => `${String(entry["patch"])}\n`).join(""))
      // The fourth entry is the move. `filePath` keeps the source, while `relativePath` and
      // `movePath` name the target.
      const { patch: diff, ...moved } = entries[3]!
      assert.include(String(diff), "\n-x\n+y\n")
      assert.deepStrictEqual(moved, {
        ...{ filePath: path("s/run"), relativePath: "go", type: "move", movePath: path("go") },
        ...{ additions: 1, deletions: 1 },
      })
      assert.deepStrictEqual([entries[1]?.["additions"], entries[1]?.["deletions"]], [0, 2])
      // A move makes two events, the source unlinked before the target is added, so there are six
      // for five sections.
      assert.deepStrictEqual(events, [
        ["change", path("s/a")],
        ["unlink", path("s/b")],
        ["add", path("s/d/new")],
        ["unlink", path("s/run")],
        ["add", path("go")],
        ["add", path("s/empty")],
      ])
    }),
  )

  it.effect("lets a section build on those before it", () =>
    Effect.gen(function* () {
      const { inside, files, path } = yield* openFolder({ a: "1\n2\n", b: "b\n", gone: "g" })
      symlinkSync("a", path("link"))
      // `link` leads to `a`, so both updates have to end up in one file. `b` is deleted, added
      // again as `new`, moved to the name that `gone` gave up, and changed there to `newer`. `x`
      // is added and deleted, and leaves no trace.
      const text = patch(
        ...[...replace("a", "1", "one"), ...replace("link", "2", "two")],
        ...["*** Delete File: b", "*** Add File: b", "+new", "*** Add File: x", "+x", "*** Delete File: x"],
        ...["*** Delete File: gone", "*** Update File: b", "*** Move to: gone", ...replace("gone", "new", "newer")],
      )
      yield* inside(apply(text))
      assert.deepStrictEqual(files(), { a: "one\ntwo\n", gone: "newer\n", link: "-> a" })
    }),
  )

  describe("changes nothing", () => {
    // `bin` starts with 0xff, a byte that UTF-8 text can't contain.
    const folder = { a: "a\n", b: "b\n", bin: Buffer.from([0xff, 0xfe, 0]), "sub/c": "c\n" }

    // A row has a title, the patch and the message, in which a name in braces stands for the path
    // of that file.
    it.effect.each<[string, string, string]>([
      ["without a patch", "", "patchText is required"],
      [
        "without markers",
        " ",
        "apply_patch verification failed: Error: Invalid patch format: missing Begin/End markers",
      ],
      ["for an empty patch", "*** Begin Patch\r\n*** End Patch\n", "patch rejected: empty patch"],
      ["for a patch that says nothing", patch(""), "apply_patch verification failed: no hunks found"],
      [
        "if a file to update is missing",
        patch(...replace("a", "a", "x"), ...replace("x", "a", "b")),
        "apply_patch verification failed: Failed to read file to update: {x}",
      ],
      [
        "if it is a folder",
        patch(...replace("sub", "a", "b")),
        "apply_patch verification failed: Failed to read file to update: {sub}",
      ],
      [
        "if it is no text",
        patch(...replace("bin", "a", "b")),
        "apply_patch verification failed: File {bin} is not UTF-8 text: changing a part of it would damage the rest.",
      ],
      [
        "if a place can't be found",
        patch("*** Delete File: b", ...replace("a", "x", "b")),
        "apply_patch verification failed: Error: Failed to find expected lines in {a}:\nx",
      ],
      [
        "if a file to delete is missing",
        patch("*** Delete File: x"),
        "apply_patch verification failed: File not found: {x}",
      ],
      [
        "if a new file exists",
        patch("*** Add File: a", "+x"),
        "apply_patch verification failed: File already exists: {a}. Update it, or delete it first in the same patch.",
      ],
      [
        "if a file would move onto another",
        patch("*** Update File: a", "*** Move to: b"),
        "apply_patch verification failed: File already exists: {b}. Update it, or delete it first in the same patch.",
      ],
    ])("%s", ([, text, message]) =>
      Effect.gen(function* () {
        const { inside, files, path } = yield* openFolder(folder)
        const before = files()
        const { context, asked } = toolCall()
        const expected = message.replace(/\{(\w+)\}/, (_, name: string) => path(name))
        assert.strictEqual(yield* inside(messageOf(apply(text, context))), expected)
        assert.deepStrictEqual(files(), before)
        // Nobody is asked about a patch that can't be applied: the checks come before the
        // question.
        assert.isEmpty(asked)
      }),
    )

    // The new file comes last, so that when writing it fails there are an update, two deletions
    // and a move to take back.
    const everything = patch(
      ...[...replace("a", "a", "x"), "*** Delete File: b", "*** Delete File: link"],
      ...["*** Update File: sub/c", "*** Move to: new/moved", "*** Add File: last", "+n"],
    )

    it.effect("if the last file can't be written", () =>
      Effect.gen(function* () {
        const { inside, files, path } = yield* openFolder(folder)
        symlinkSync("a", path("link"))
        // The link points into folders that don't exist, so writing through it fails.
        symlinkSync("missing/folder/file", path("last"))
        // If `b` were put back as a plain new file, it would lose the execute bit, which new files
        // don't get by default.
        chmodSync(path("b"), 0o700)
        const before = files()
        assert.match(yield* inside(messageOf(apply(everything))), /NotFound.*missing.folder.file/)
        assert.deepStrictEqual(files(), before)
        // The move needs the folder `new`, which mustn't be left behind.
        assert.isFalse(existsSync(path("new")))
        assert.strictEqual(statSync(path("b")).mode & 0o777, 0o700)
      }),
    )

    it.effect("if a file changes while the user thinks", () =>
      Effect.gen(function* () {
        const { inside, files, path, write } = yield* openFolder(folder)
        symlinkSync("a", path("link"))
        // Changes `sub/c` while the question is open, after the tool has read it but before it
        // writes.
        const ask = () => Effect.sync(() => write({ "sub/c": "by hand" }))
        const message = yield* inside(messageOf(apply(everything, toolCall({ ask }).context)))
        assert.strictEqual(message, `File has changed since it was read: ${path("sub/c")}`)
        // The edit by hand stays, and `a`, `b` and `link` are untouched, though their sections
        // come earlier in the patch.
        assert.deepStrictEqual(files(), { a: "a\n", b: "b\n", bin: "\xff\xfe\0", link: "-> a", "sub/c": "by hand" })
      }),
    )
  })

  it.effect("asks for the folder behind a link before it writes there", () =>
    Effect.gen(function* () {
      const other = yield* openFolder()
      const { inside, path } = yield* openFolder({ a: "a\n" })
      mkdirSync(other.path("deep"))
      symlinkSync(other.path("deep"), path("out"))
      // The target doesn't exist yet, so the question is about the folder that would hold it.
      symlinkSync(other.path("nowhere"), path("dangling"))
      const { context, asked } = toolCall()
      const text = patch("*** Update File: a", "*** Move to: out/a", "*** Add File: dangling", "+d")
      yield* inside(apply(text, context))
      // The folders outside have to be the first two questions; later ones aren't compared.
      assert.deepStrictEqual(
        asked.slice(0, 2).map(({ permission, patterns }) => [permission, ...patterns]),
        [
          ["external_directory", other.path("deep/*")],
          ["external_directory", other.path("*")],
        ],
      )
      assert.deepStrictEqual(other.files(), { "deep/a": "a\n", nowhere: "d\n" })
    }),
  )

  it.effect("and another one never wait for each other", () =>
    Effect.gen(function* () {
      const { inside, read } = yield* openFolder({ a: "0\n", b: "0\n" })
      const both = (from: number) => {
        // Even numbers put `b` first and odd ones `a`. Patches that locked files in the order of
        // their sections could end up waiting for each other.
        const [first, second] = from % 2 ? ["a", "b"] : ["b", "a"]
        return apply(patch(...replace(first!, `${from}`, `${from + 1}`), ...replace(second!, `${from}`, `${from + 1}`)))
      }
      yield* inside(
        Effect.all(
          Array.from({ length: 6 }, (_, from) => both(from)),
          { concurrency: 6 },
        ),
      )
      // Each patch needs the number that the one before it wrote: 0 becomes 1, 1 becomes 2, and
      // the sixth writes 6. A patch that read too early wouldn't find its line.
      assert.deepStrictEqual([read("a"), read("b")], ["6\n", "6\n"])
    }),
  )
})
