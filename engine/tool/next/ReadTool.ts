import { Effect, Schema } from "effect"
import { FileContent } from "../../file/FileContent.ts"
import * as ImageV2 from "../../file/image/ImageV2.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { ToolFailure } from "../../llm/LLMError.ts"
import { SUPPORTED_IMAGE_MIMES } from "../ReadTool.ts"
import { BinaryFileError, ListPage, MediaIngestLimitError, PageInput, TextPage } from "./ReadToolFileSystem.ts"
import * as ReadToolFileSystem from "./ReadToolFileSystem.ts"
import * as RunnerTool from "./RunnerTool.ts"
import * as ToolAccess from "./ToolAccess.ts"
import * as ToolRegistry from "./ToolRegistry.ts"

export const name = "read"

export const LocationInput = Schema.Struct({
  path: Schema.String.annotate({
    description: "File or directory to read. Relative paths resolve within the current location.",
  }),
  ...PageInput.fields,
})

export const Output = Schema.Union([FileContent, TextPage, ListPage])

const isPicture = (output: typeof Output.Type): output is FileContent =>
  "encoding" in output && output.encoding === "base64" && SUPPORTED_IMAGE_MIMES.has(output.mime)

/** They say what is wrong with the file itself. */
const telling = [BinaryFileError, MediaIngestLimitError, ImageV2.DecodeError, ImageV2.SizeError]

const inItsWords = (error: unknown) =>
  telling.some((kind) => error instanceof kind) ? new ToolFailure({ message: (error as Error).message, error }) : error

const make = Effect.gen(function* () {
  const access = yield* ToolAccess.Service
  const files = yield* ReadToolFileSystem.Service
  const images = yield* ImageV2.Service
  return RunnerTool.make({
    description:
      "Read a text file or supported image, page through a large UTF-8 text file by line offset, or list a directory page. Relative paths resolve from the current location, absolute paths inside it are accepted, and external absolute paths require external_directory approval.",
    input: LocationInput,
    output: Output,
    toModelOutput: ({ path }, output: typeof Output.Type) =>
      isPicture(output)
        ? [
            { type: "text", text: "Image read successfully" },
            { type: "media", data: output.content, mime: output.mime, name: path },
          ]
        : [],
    execute: Effect.fnUntraced(
      function* ({ path, ...page }, context) {
        const { canonical, resource } = yield* access.locate(context, path)
        const type = yield* files.inspect(canonical)
        yield* access.ask(context, { action: name, resources: [resource], save: ["*"] })
        if (type === "directory") return yield* files.list(canonical, page)
        const content = yield* files.read(canonical, resource, page)
        if (!isPicture(content)) return content
        return yield* Effect.catchTag(images.normalize(resource, content), "Image.ResizerUnavailableError", () =>
          Effect.succeed(content),
        )
      },
      (work, { path }) => ToolAccess.orFail(Effect.mapError(work, inItsWords), `Unable to read ${path}`),
    ),
  })
})

export const node = makeLocationNode({
  name: "tool/read",
  layer: ToolRegistry.offering(name, make),
  deps: [ToolRegistry.node, ToolAccess.node, ReadToolFileSystem.node, ImageV2.node],
})
