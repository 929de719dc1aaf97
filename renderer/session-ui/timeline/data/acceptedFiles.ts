/**
 * Holds the file types that a prompt accepts and derives from them a list of plain extensions.
 * Media types are translated through MIME_EXT, the text wildcard through TEXT_EXT, and dotted
 * entries only lose their dot. The derived list and the set of image types are built once, when
 * the module loads.
 */
export const ACCEPTED_IMAGE_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"] as const

/** What can be attached to a prompt: media types and, where these are uncertain, extensions. */
export const ACCEPTED_FILE_TYPES = [
  ...ACCEPTED_IMAGE_TYPES,
  ...(["application/pdf", "text/*", "application/json", "application/ld+json"] as const),
  ...(["application/toml", "application/x-toml", "application/x-yaml", "application/xml", "application/yaml"] as const),
  ...([".c", ".cc", ".cjs", ".conf", ".cpp", ".css", ".csv", ".cts", ".env", ".go", ".gql", ".graphql"] as const),
  ...([".h", ".hh", ".hpp", ".htm", ".html", ".ini", ".java", ".js", ".json", ".jsx", ".log", ".md"] as const),
  ...([".mdx", ".mjs", ".mts", ".py", ".rb", ".rs", ".sass", ".scss", ".sh", ".sql", ".toml", ".ts"] as const),
  ...([".tsx", ".txt", ".xml", ".yaml", ".yml", ".zsh"] as const),
] as const

/**
 * A media type that is accepted above but has no entry here adds no extension, and nothing reports
 * it.
 */
export const MIME_EXT: Readonly<Record<string, string>> = {
  "image/png": "png",
  "image/jpeg": "jpg",
  "image/gif": "gif",
  "image/webp": "webp",
  "application/pdf": "pdf",
  "application/json": "json",
  "application/ld+json": "jsonld",
  "application/toml": "toml",
  "application/x-toml": "toml",
  "application/x-yaml": "yaml",
  "application/xml": "xml",
  "application/yaml": "yaml",
}

/** What "text/*" stands for. */
export const TEXT_EXT = ["txt", "text", "md", "markdown", "log", "csv"] as const

const extensionsOf = (type: string): readonly string[] => {
  if (type.startsWith(".")) return [type.slice(1)]
  if (type === "text/*") return TEXT_EXT
  const extension = MIME_EXT[type]
  return extension ? [extension] : []
}

/**
 * The set removes repeats: two YAML media types and ".yaml" all give "yaml", which is listed once,
 * while "yml" stays an entry of its own.
 */
export const acceptedExtensions: readonly string[] = [...new Set(ACCEPTED_FILE_TYPES.flatMap(extensionsOf))].toSorted()

/**
 * Typed as a set of strings, so that it can be asked about any type, not just the accepted ones.
 */
const imageTypes: ReadonlySet<string> = new Set(ACCEPTED_IMAGE_TYPES)

/**
 * The match is exact, so "image/PNG" or a type with parameters is refused.
 */
export const isAcceptedImageType = (type: string): boolean => imageTypes.has(type)
