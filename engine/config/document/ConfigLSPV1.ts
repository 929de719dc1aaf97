/** Language servers: the built-in ones and the user's own. */
import { Schema } from "effect"
import { FreeMap, setting, StringMap, Strings } from "./values.ts"

// prettier-ignore
export const builtinServerIds = [
  "deno", "typescript", "vue", "eslint", "oxlint", "biome", "gopls", "ruby-lsp", "ty", "pyright", "elixir-ls", "zls",
  "csharp", "razor", "fsharp", "sourcekit-lsp", "rust", "clangd", "svelte", "astro", "jdtls", "kotlin-ls", "yaml-ls",
  "lua-ls", "php intelephense", "prisma", "dart", "ocaml-lsp", "bash", "terraform", "texlab", "dockerfile", "gleam",
  "clojure-lsp", "nixd", "tinymist", "haskell-language-server", "julials",
] as const

export const Disabled = Schema.Struct({ disabled: Schema.Literal(true) })

const Server = Schema.Struct({
  command: Strings.annotate({ description: "Program and arguments" }),
  extensions: setting(Strings, "File extensions that the server serves"),
  disabled: setting(Schema.Boolean, "Turn this server off"),
  env: setting(StringMap, "Environment variables of the server"),
  initialization: setting(FreeMap, "Initialization options given to the server"),
})

/** The whole server first: one that is switched off for a while keeps its command. */
export const Entry = Schema.Union([Server, Disabled])

const builtin: ReadonlySet<string> = new Set(builtinServerIds)

/** Nothing else tells for which files a server of the user's own is meant. */
export const requiresExtensionsForCustomServers = Schema.makeFilter(
  (servers: Readonly<Record<string, typeof Entry.Type>>) =>
    Object.entries(servers).every(([id, entry]) => entry.disabled || builtin.has(id) || "extensions" in entry) ||
    "For custom LSP servers, 'extensions' array is required.",
)

export const Info = Schema.Union([
  Schema.Boolean,
  Schema.Record(Schema.String, Entry).check(requiresExtensionsForCustomServers),
])
