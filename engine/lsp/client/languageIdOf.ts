/** How the protocol calls the language of a file. */
import { extname } from "node:path"

// prettier-ignore
const languages: Readonly<Record<string, ReadonlyArray<string>>> = {
  abap: [".abap"], bat: [".bat"], bibtex: [".bib", ".bibtex"], clojure: [".clj", ".cljs", ".cljc", ".edn"],
  coffeescript: [".coffee"], c: [".c"], cpp: [".cpp", ".cxx", ".cc", ".c++"], csharp: [".cs", ".csx"], css: [".css"],
  d: [".d"], pascal: [".pas", ".pascal"], diff: [".diff", ".patch"], dart: [".dart"], dockerfile: [".dockerfile"],
  elixir: [".ex", ".exs"], erlang: [".erl", ".hrl"], typescript: [".ts", ".mts", ".cts", ".ets"],
  typescriptreact: [".tsx", ".mtsx", ".ctsx"], fsharp: [".fs", ".fsi", ".fsx", ".fsscript"],
  "git-commit": [".gitcommit"], "git-rebase": [".gitrebase"], go: [".go"], groovy: [".groovy"], gleam: [".gleam"],
  handlebars: [".hbs", ".handlebars"], haskell: [".hs", ".lhs"], html: [".html", ".htm"], ini: [".ini"],
  java: [".java"], julia: [".jl"], javascript: [".js", ".mjs", ".cjs"], javascriptreact: [".jsx"],
  kotlin: [".kt", ".kts"], json: [".json"], latex: [".tex", ".latex"], less: [".less"], lua: [".lua"],
  makefile: [".makefile"], markdown: [".md", ".markdown"], "objective-c": [".m"], "objective-cpp": [".mm"],
  perl: [".pl", ".pm"], perl6: [".pm6"], php: [".php"], powershell: [".ps1", ".psm1"], jade: [".pug", ".jade"],
  python: [".py"], r: [".r"], razor: [".cshtml", ".razor"], ruby: [".rb", ".rake", ".gemspec", ".ru"], erb: [".erb"],
  rust: [".rs"], scss: [".scss"], sass: [".sass"], scala: [".scala"], shaderlab: [".shader"],
  shellscript: [".sh", ".bash", ".zsh", ".ksh"], sql: [".sql"], svelte: [".svelte"], swift: [".swift"], xml: [".xml"],
  xsl: [".xsl"], yaml: [".yaml", ".yml"], vue: [".vue"], zig: [".zig", ".zon"], astro: [".astro"],
  ocaml: [".ml", ".mli"], terraform: [".tf"], "terraform-vars": [".tfvars"], hcl: [".hcl"], nix: [".nix"],
  typst: [".typ", ".typc"],
}

export const LANGUAGE_EXTENSIONS: ReadonlyMap<string, string> = new Map(
  Object.entries(languages).flatMap(([id, extensions]) => extensions.map((extension) => [extension, id])),
)

export const languageIdOf = (path: string): string => LANGUAGE_EXTENSIONS.get(extname(path)) ?? "plaintext"
