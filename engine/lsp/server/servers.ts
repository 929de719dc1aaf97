/** The language servers that the engine knows. A new one is a definition here, and its name in the configuration. */
import { dirname, join } from "node:path"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type { Means } from "../Means.ts"
import { type Find, findClangd, findWithXcode, ifThere, installWith, onPath, orElse, orFromPackage } from "./find.ts"
import { orInstalled } from "./find.ts"
import * as Released from "./install/releasedServers.ts"
import { argumentsFor, findJava, findLauncher } from "./java.ts"
import { spawn } from "./launch.ts"
import type { LSPServerDefinition, LSPServerHandle } from "./LSPServer.ts"
import * as Module from "./Module.ts"
import { oxlintCommand } from "./oxlint.ts"
import { findInEnvironment, pythonSettings } from "./python.ts"
import * as Roots from "./roots.ts"
import { findVscodeRazorExtension, getRoslynLanguageServer } from "./roslyn.ts"

const { NearestRoot, StrictNearestRoot } = Roots

type Settings = LSPServerHandle["initialization"]

/** A program that takes no more than its arguments, and settings that may depend on the project. */
const starts =
  (find: Find, args: ReadonlyArray<string> = [], settingsFor?: (root: string) => Settings | Promise<Settings>) =>
  async (root: string, _: InstanceContext, means: Means): Promise<LSPServerHandle | undefined> => {
    const program = await find(root, means)
    if (program === undefined) return undefined
    const initialization = await settingsFor?.(root)
    return { process: spawn(program, args, { cwd: root }), initialization }
  }

const none = () => ({})

const lockFiles = ["package-lock.json", "bun.lockb", "bun.lock", "pnpm-lock.yaml", "yarn.lock"]
const deno = ["deno.json", "deno.jsonc"]
const scripts = [".ts", ".tsx", ".js", ".jsx", ".mjs", ".cjs", ".mts", ".cts"]
const pythonProject = ["setup.py", "setup.cfg", "requirements.txt", "Pipfile", "pyrightconfig.json"]
const dotnetProject = (kind: string) => ["*.slnx", "*.sln", kind, "global.json"]

export const Deno: LSPServerDefinition = {
  id: "deno",
  extensions: [".ts", ".tsx", ".js", ".jsx", ".mjs"],
  root: StrictNearestRoot(deno),
  spawn: starts(onPath("deno"), ["lsp"]),
}

/** The compiler that the project uses; without one there is nothing to serve. */
const tsserverOf = ({ directory }: InstanceContext) => Module.resolve("typescript/lib/tsserver.js", directory)

export const Typescript: LSPServerDefinition = {
  id: "typescript",
  extensions: scripts,
  root: NearestRoot(lockFiles, deno),
  spawn: async (root, instance, means) => {
    const path = tsserverOf(instance)
    if (path === undefined) return undefined
    const find: Find = () => means.packageExecutable("typescript-language-server")
    return starts(find, ["--stdio"], () => ({ tsserver: { path } }))(root, instance, means)
  },
}

/** The newest that knows types by itself and needs no git to be installed. Later ones ask a second server for them. */
const vueWithTypes = "@vue/language-server@2.2.8"

export const Vue: LSPServerDefinition = {
  id: "vue",
  extensions: [".vue"],
  root: NearestRoot(lockFiles),
  spawn: async (root, instance, means) => {
    const tsserver = tsserverOf(instance)
    const find = orFromPackage(
      "vue-language-server",
      tsserver ? vueWithTypes : "@vue/language-server",
      "vue-language-server",
    )
    const settings = tsserver && { vue: { hybridMode: false }, typescript: { tsdk: dirname(tsserver) } }
    return starts(find, ["--stdio"], () => settings ?? {})(root, instance, means)
  },
}

const eslintSettings = {
  validate: "on",
  run: "onType",
  workingDirectory: { mode: "location" },
  nodePath: null,
  packageManager: null,
  options: {},
  problems: {},
  rulesCustomizations: [],
  quiet: false,
  onIgnoredFiles: "off",
  experimental: {},
}

/** It fails over every file unless it is told all of this. */
const startEslint = starts(
  orFromPackage("vscode-eslint-language-server", "vscode-langservers-extracted", "vscode-eslint-language-server"),
  ["--stdio"],
  () => eslintSettings,
)

export const ESLint: LSPServerDefinition = {
  id: "eslint",
  extensions: [...scripts, ".vue"],
  root: NearestRoot(lockFiles),
  spawn: async (root, instance, means) =>
    Module.resolve("eslint", instance.directory) === undefined ? undefined : startEslint(root, instance, means),
}

export const Oxlint: LSPServerDefinition = {
  id: "oxlint",
  extensions: [...scripts, ".vue", ".astro", ".svelte"],
  root: NearestRoot([".oxlintrc.json", ...lockFiles, "package.json"]),
  spawn: async (root, instance) => {
    const [program, ...args] = (await oxlintCommand(root, instance)) ?? []
    return program === undefined ? undefined : { process: spawn(program, args, { cwd: root }) }
  },
}

const biome = "@biomejs/biome"

export const Biome: LSPServerDefinition = {
  id: "biome",
  extensions: [...scripts, ".json", ".jsonc", ".vue", ".astro", ".svelte", ".css", ".graphql", ".gql", ".html"],
  root: NearestRoot(["biome.json", "biome.jsonc", ...lockFiles]),
  spawn: starts(
    orElse(
      (root) => ifThere(join(root, "node_modules", ".bin", "biome")),
      onPath("biome"),
      // The package has no main file that could be found instead.
      async (root, means) =>
        Module.resolve(`${biome}/bin/biome`, root) === undefined ? undefined : means.packageExecutable(biome),
    ),
    ["lsp-proxy", "--stdio"],
  ),
}

export const Gopls: LSPServerDefinition = {
  id: "gopls",
  extensions: [".go"],
  root: Roots.goRoot,
  spawn: starts(
    orInstalled("gopls", {
      find: onPath("gopls"),
      needs: ["go"],
      install: installWith(
        "gopls",
        () => ["go", "install", "golang.org/x/tools/gopls@latest"],
        (bin) => ({ GOBIN: bin }),
      ),
    }),
  ),
}

export const Rubocop: LSPServerDefinition = {
  id: "ruby-lsp",
  extensions: [".rb", ".rake", ".gemspec", ".ru"],
  root: NearestRoot(["Gemfile"]),
  spawn: starts(
    orInstalled("rubocop", {
      find: onPath("rubocop"),
      needs: ["ruby", "gem"],
      install: installWith("rubocop", (bin) => ["gem", "install", "rubocop", "--bindir", bin]),
    }),
    ["--lsp"],
  ),
}

const startTy = starts(orElse(onPath("ty"), findInEnvironment("ty")), ["server"], pythonSettings)

export const Ty: LSPServerDefinition = {
  id: "ty",
  extensions: [".py", ".pyi"],
  root: NearestRoot(["pyproject.toml", "ty.toml", ...pythonProject]),
  spawn: async (root, instance, means) => (means.flags.experimentalLspTy ? startTy(root, instance, means) : undefined),
}

export const Pyright: LSPServerDefinition = {
  id: "pyright",
  extensions: [".py", ".pyi"],
  root: NearestRoot(["pyproject.toml", ...pythonProject]),
  spawn: starts(orFromPackage("pyright-langserver", "pyright", "pyright-langserver"), ["--stdio"], pythonSettings),
}

export const ElixirLS: LSPServerDefinition = {
  id: "elixir-ls",
  extensions: [".ex", ".exs"],
  root: NearestRoot(["mix.exs", "mix.lock"]),
  spawn: starts(
    orInstalled("elixir-ls", {
      find: orElse(onPath("elixir-ls"), (_, { bin }) => ifThere(Released.elixirScript(bin))),
      needs: ["elixir"],
      install: Released.installElixir,
    }),
  ),
}

export const Zls: LSPServerDefinition = {
  id: "zls",
  extensions: [".zig", ".zon"],
  root: NearestRoot(["build.zig"]),
  spawn: starts(orInstalled("zls", { find: onPath("zls"), needs: ["zig"], install: Released.installZls })),
}

const findRoslyn: Find = (_, { flags }) => getRoslynLanguageServer(flags.disableLspDownload)

const roslynArguments = ["--stdio", "--autoLoadProjects"]

export const CSharp: LSPServerDefinition = {
  id: "csharp",
  extensions: [".cs", ".csx"],
  root: NearestRoot(dotnetProject("*.csproj")),
  spawn: starts(findRoslyn, roslynArguments),
}

export const Razor: LSPServerDefinition = {
  id: "razor",
  extensions: [".razor", ".cshtml"],
  root: NearestRoot(dotnetProject("*.csproj")),
  spawn: async (root, _, means) => {
    const server = await findRoslyn(root, means)
    const razor = server && (await findVscodeRazorExtension())
    if (!razor) return undefined
    const args = [
      ...roslynArguments,
      `--razorSourceGenerator=${razor.compiler}`,
      `--razorDesignTimePath=${razor.targets}`,
      "--extension",
      razor.extension,
    ]
    return { process: spawn(server, args, { cwd: root }) }
  },
}

export const FSharp: LSPServerDefinition = {
  id: "fsharp",
  extensions: [".fs", ".fsi", ".fsx", ".fsscript"],
  root: NearestRoot(dotnetProject("*.fsproj")),
  spawn: starts(
    orInstalled("fsautocomplete", {
      find: onPath("fsautocomplete"),
      needs: ["dotnet"],
      install: installWith("fsautocomplete", (bin) => [
        "dotnet",
        "tool",
        "install",
        "fsautocomplete",
        "--tool-path",
        bin,
      ]),
    }),
  ),
}

export const SourceKit: LSPServerDefinition = {
  id: "sourcekit-lsp",
  extensions: [".swift", ".objc", ".objcpp"],
  root: NearestRoot(["Package.swift", "*.xcodeproj", "*.xcworkspace"]),
  spawn: starts(orElse(onPath("sourcekit-lsp"), findWithXcode("sourcekit-lsp"))),
}

export const RustAnalyzer: LSPServerDefinition = {
  id: "rust",
  extensions: [".rs"],
  root: Roots.rustRoot,
  spawn: starts(onPath("rust-analyzer")),
}

export const Clangd: LSPServerDefinition = {
  id: "clangd",
  extensions: [".c", ".cpp", ".cc", ".cxx", ".c++", ".h", ".hpp", ".hh", ".hxx", ".h++"],
  root: NearestRoot(["compile_commands.json", "compile_flags.txt", ".clangd"]),
  spawn: starts(orInstalled("clangd", { find: findClangd, install: Released.installClangd }), [
    "--background-index",
    "--clang-tidy",
  ]),
}

export const Svelte: LSPServerDefinition = {
  id: "svelte",
  extensions: [".svelte"],
  root: NearestRoot(lockFiles),
  spawn: starts(orFromPackage("svelteserver", "svelte-language-server"), ["--stdio"], none),
}

export const Astro: LSPServerDefinition = {
  id: "astro",
  extensions: [".astro"],
  root: NearestRoot(lockFiles),
  spawn: async (root, instance, means) => {
    const tsserver = tsserverOf(instance)
    if (tsserver === undefined) return undefined
    const settings = { typescript: { tsdk: dirname(tsserver) } }
    const find = orFromPackage("astro-ls", "@astrojs/language-server")
    return starts(find, ["--stdio"], () => settings)(root, instance, means)
  },
}

const findJdtls = orInstalled("jdtls", {
  find: (_, { bin }) => findLauncher(join(bin, "jdtls")),
  install: async (bin) => {
    const folder = await Released.installJdtls(bin)
    return folder && findLauncher(folder)
  },
})

export const JDTLS: LSPServerDefinition = {
  id: "jdtls",
  extensions: [".java"],
  root: Roots.javaRoot,
  spawn: async (root, _, means) => {
    const java = await findJava()
    const launcher = java && (await findJdtls(root, means))
    if (!launcher) return undefined
    return { process: spawn(java, await argumentsFor(join(means.bin, "jdtls"), launcher), { cwd: root }) }
  },
}

export const KotlinLS: LSPServerDefinition = {
  id: "kotlin-ls",
  extensions: [".kt", ".kts"],
  root: Roots.kotlinRoot,
  spawn: starts(
    orInstalled("kotlin-ls", {
      find: (_, { bin }) => ifThere(Released.kotlinScript(bin)),
      install: Released.installKotlin,
    }),
    ["--stdio"],
  ),
}

export const YamlLS: LSPServerDefinition = {
  id: "yaml-ls",
  extensions: [".yaml", ".yml"],
  root: NearestRoot(lockFiles),
  spawn: starts(orFromPackage("yaml-language-server", "yaml-language-server"), ["--stdio"]),
}

const luaSettings = [".luarc.json", ".luarc.jsonc", ".luacheckrc", ".stylua.toml", "stylua.toml"]

export const LuaLS: LSPServerDefinition = {
  id: "lua-ls",
  extensions: [".lua"],
  root: NearestRoot([...luaSettings, "selene.toml", "selene.yml"]),
  spawn: starts(orInstalled("lua-ls", { find: onPath("lua-language-server"), install: Released.installLua })),
}

export const PHPIntelephense: LSPServerDefinition = {
  id: "php intelephense",
  extensions: [".php"],
  root: NearestRoot(["composer.json", "composer.lock", ".php-version"]),
  spawn: starts(orFromPackage("intelephense", "intelephense"), ["--stdio"], () => ({ telemetry: { enabled: false } })),
}

export const Prisma: LSPServerDefinition = {
  id: "prisma",
  extensions: [".prisma"],
  root: NearestRoot(["schema.prisma", "prisma/schema.prisma", "prisma"], ["package.json"]),
  spawn: starts(onPath("prisma"), ["language-server"]),
}

export const Dart: LSPServerDefinition = {
  id: "dart",
  extensions: [".dart"],
  root: NearestRoot(["pubspec.yaml", "analysis_options.yaml"]),
  spawn: starts(onPath("dart"), ["language-server", "--lsp"]),
}

export const Ocaml: LSPServerDefinition = {
  id: "ocaml-lsp",
  extensions: [".ml", ".mli"],
  root: NearestRoot(["dune-project", "dune-workspace", ".merlin", "opam"]),
  spawn: starts(onPath("ocamllsp")),
}

export const BashLS: LSPServerDefinition = {
  id: "bash",
  extensions: [".sh", ".bash", ".zsh", ".ksh"],
  root: Roots.instanceDirectory,
  spawn: starts(orFromPackage("bash-language-server", "bash-language-server"), ["start"]),
}

export const TerraformLS: LSPServerDefinition = {
  id: "terraform",
  extensions: [".tf", ".tfvars"],
  root: Roots.terraformRoot,
  spawn: starts(
    orInstalled("terraform", { find: onPath("terraform-ls"), install: Released.installTerraform }),
    ["serve"],
    () => ({ experimentalFeatures: { prefillRequiredFields: true, validateOnSave: true } }),
  ),
}

export const TexLab: LSPServerDefinition = {
  id: "texlab",
  extensions: [".tex", ".bib"],
  root: NearestRoot([".latexmkrc", "latexmkrc", ".texlabroot", "texlabroot"]),
  spawn: starts(orInstalled("texlab", { find: onPath("texlab"), install: Released.installTexlab })),
}

export const DockerfileLS: LSPServerDefinition = {
  id: "dockerfile",
  extensions: [".dockerfile", "Dockerfile"],
  root: Roots.instanceDirectory,
  spawn: starts(orFromPackage("docker-langserver", "dockerfile-language-server-nodejs"), ["--stdio"]),
}

export const Gleam: LSPServerDefinition = {
  id: "gleam",
  extensions: [".gleam"],
  root: NearestRoot(["gleam.toml"]),
  spawn: starts(onPath("gleam"), ["lsp"]),
}

export const Clojure: LSPServerDefinition = {
  id: "clojure-lsp",
  extensions: [".clj", ".cljs", ".cljc", ".edn"],
  root: NearestRoot(["deps.edn", "project.clj", "shadow-cljs.edn", "bb.edn", "build.boot"]),
  spawn: starts(onPath("clojure-lsp", ...(process.platform === "win32" ? ["clojure-lsp.exe"] : [])), ["listen"]),
}

export const Nixd: LSPServerDefinition = {
  id: "nixd",
  extensions: [".nix"],
  root: Roots.nixRoot,
  spawn: starts(onPath("nixd")),
}

export const Tinymist: LSPServerDefinition = {
  id: "tinymist",
  extensions: [".typ", ".typc"],
  root: NearestRoot(["typst.toml"]),
  spawn: starts(orInstalled("tinymist", { find: onPath("tinymist"), install: Released.installTinymist })),
}

export const HLS: LSPServerDefinition = {
  id: "haskell-language-server",
  extensions: [".hs", ".lhs"],
  root: NearestRoot(["stack.yaml", "cabal.project", "hie.yaml", "*.cabal"]),
  spawn: starts(onPath("haskell-language-server-wrapper"), ["--lsp"]),
}

export const JuliaLS: LSPServerDefinition = {
  id: "julials",
  extensions: [".jl"],
  root: Roots.juliaRoot,
  spawn: starts(onPath("julia"), ["--startup-file=no", "--history-file=no", "-e", "using LanguageServer; runserver()"]),
}

// prettier-ignore
export const servers: ReadonlyArray<LSPServerDefinition> = [
  Deno, Typescript, Vue, ESLint, Oxlint, Biome, Gopls, Rubocop, Ty, Pyright, ElixirLS, Zls, CSharp, Razor, FSharp,
  SourceKit, RustAnalyzer, Clangd, Svelte, Astro, JDTLS, KotlinLS, YamlLS, LuaLS, PHPIntelephense, Prisma, Dart, Ocaml,
  BashLS, TerraformLS, TexLab, DockerfileLS, Gleam, Clojure, Nixd, Tinymist, HLS, JuliaLS,
]
