/*
 * Declares the routes for searching, listing and reading files, with the schemas of their queries
 * and answers. Requests are checked against these before a handler sees them, and the answers are
 * encoded by them, so a change of shape here reaches both the handlers and the clients. The
 * handlers are bound elsewhere by the group name and the endpoint names, and must return what the
 * schemas describe.
 */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { NonNegativeInt } from "../../../foundation/wholeNumbers.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, instanceQuery, named, QueryCount } from "../endpoint.ts"

/**
 * These names hide the globals in this module: `Array(...)` and `String` are schemas here, not the
 * JavaScript constructors.
 */
const { Array, Boolean, Int, Literals, String, Struct, optional } = Schema

const text = Struct({ text: String })

/**
 * The offset counts bytes from the start of the file, not characters, so an accented letter in an
 * earlier line moves it by two.
 */
const TextMatch = Struct({
  path: text,
  lines: text,
  line_number: Int,
  absolute_offset: Int,
  submatches: Array(Struct({ match: text, start: Int, end: Int })),
})

/**
 * The path of a directory ends with a slash, as in `src/`, while `absolute` and `name` have none.
 */
const FileNode = Struct({
  name: String,
  path: String,
  absolute: String,
  type: Literals(["file", "directory"]),
  ignored: Boolean,
}).annotate({ identifier: "FileNode" })

const Hunk = Struct({ oldStart: Int, oldLines: Int, newStart: Int, newLines: Int, lines: Array(String) })

/** Clients know the last two from engines that show changes with their files. */
const FileContent = Struct({
  type: Literals(["text", "binary"]),
  content: String,
  encoding: optional(Schema.Literal("base64")),
  mimeType: optional(String),
  diff: optional(String),
  patch: optional(
    Struct({
      oldFileName: String,
      newFileName: String,
      oldHeader: optional(String),
      newHeader: optional(String),
      hunks: Array(Hunk),
      index: optional(String),
    }),
  ),
}).annotate({ identifier: "FileContent" })

const File = Struct({
  path: String,
  added: NonNegativeInt,
  removed: NonNegativeInt,
  status: Literals(["added", "deleted", "modified"]),
}).annotate({ identifier: "File" })

/**
 * Checked before the handler runs, so 0 or 201 is refused instead of being cut to the range. When
 * it is left out, the handler chooses its own default.
 */
const limit = QueryCount.check(Schema.isBetween({ minimum: 1, maximum: 200 }))

/**
 * The middleware is added after the endpoints because it covers those already in the group; an
 * endpoint added after it would run without an instance context.
 */
export class FileGroup extends HttpApiGroup.make("file")
  .add(
    HttpApiEndpoint.get("findText", "/find", {
      query: instanceQuery({ pattern: String }),
      success: described(Array(TextMatch), "Matches"),
    }).annotateMerge(named("find.text", "Find text", "Search the contents of files for a regular expression.")),
    HttpApiEndpoint.get("findFile", "/find/file", {
      query: instanceQuery({
        query: String,
        dirs: optional(Literals(["true", "false"])),
        type: optional(Literals(["file", "directory"])),
        limit: optional(limit),
      }),
      success: described(Array(String), "File paths"),
    }).annotateMerge(named("find.files", "Find files", "Find files and directories by some letters of their path.")),
    HttpApiEndpoint.get("findSymbol", "/find/symbol", {
      query: instanceQuery({ query: String }),
      success: described(Array(Schema.Unknown), "Symbols"),
    }).annotateMerge(named("find.symbols", "Find symbols", "Answers with nothing.")),
    HttpApiEndpoint.get("status", "/file/status", {
      query: WorkspaceRoutingQueryFields,
      success: described(Array(File), "File status"),
    }).annotateMerge(named("file.status", "Get file status", "Answers with nothing. See vcs.status.")),
    HttpApiEndpoint.get("list", "/file", {
      query: instanceQuery({ path: String }),
      success: described(Array(FileNode), "Files and directories"),
    }).annotateMerge(named("file.list", "List files", "Get what lies in a directory.")),
    HttpApiEndpoint.get("content", "/file/content", {
      query: instanceQuery({ path: String }),
      success: described(FileContent, "File content"),
    }).annotateMerge(named("file.read", "Read file", "Get the content of a file.")),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "file", description: "Experimental HttpApi file routes." })) {}
