import { readFile } from "node:fs/promises"
import * as z from "zod"
import { VanteloRuntimeBootstrapError } from "./VanteloRuntimeBootstrapError.ts"

/** Versions of what is installed are three numbers without a suffix. */
export const RUNTIME_VERSION = /^\d+\.\d+\.\d+$/

const textLike = (pattern: RegExp, message: string) => z.string(message).regex(pattern, message)

const component = z.object(
  {
    version: textLike(RUNTIME_VERSION, "invalid version"),
    treeSha256: textLike(/^[0-9a-f]{64}$/, "invalid SHA-256"),
  },
  "expected object",
)

/** What a packaged build ships beside the application. */
export type BundledRuntimeManifest = z.infer<typeof bundledRuntimeManifestSchema>
const bundledRuntimeManifestSchema = z.object(
  {
    schemaVersion: z.literal(1, "unsupported manifest"),
    platform: z.enum(["windows-x64", "macos-arm64"], "unsupported manifest"),
    python: component,
    dazUrezid: component,
  },
  "expected object",
)

export const loadBundledRuntimeManifest = async (path: string): Promise<BundledRuntimeManifest> => {
  try {
    return bundledRuntimeManifestSchema.parse(JSON.parse(await readFile(path, "utf8")))
  } catch (cause) {
    throw new VanteloRuntimeBootstrapError("INVALID_BUNDLED_RUNTIME", "Invalid bundled runtime manifest", { cause })
  }
}
