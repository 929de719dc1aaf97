import { errorMessage } from "../foundation/error/errorFormat.ts"
import { withoutSecrets } from "../foundation/log/secrets.ts"
import { parsePluginSpecifier } from "../package/PluginSpecifier.ts"
import type { Stage } from "./PluginLoader.ts"

type Sentence = (spec: string, reason: string) => string

const failedToLoad: Sentence = (spec, reason) => `Failed to load plugin ${spec}: ${reason}`

const sentences: Readonly<Record<Stage, Sentence>> = {
  install: (spec, reason) => {
    const { pkg, version } = parsePluginSpecifier(spec)
    return `Failed to install plugin ${pkg}@${version}: ${reason}`
  },
  entry: failedToLoad,
  compatibility: (spec, reason) => `Plugin ${spec} skipped: ${reason}`,
  load: failedToLoad,
}

/** What the user reads about a plugin that is missing from now on. Up to its own code, the first cause tells most. */
export const loadFailure = (spec: string, stage: Stage, error: unknown): string => {
  const hasCause = stage !== "load" && error instanceof Error && error.cause !== undefined
  return withoutSecrets(sentences[stage](spec, errorMessage(hasCause ? error.cause : error)))
}
