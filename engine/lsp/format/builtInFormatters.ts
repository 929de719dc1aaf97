/** The formatters that the engine knows, in the order in which they run over a file. A new one is a line here. */
import { isTrustedIn } from "../../config/isTrustedIn.ts"
import { which } from "../../file/which.ts"
import * as Filesystem from "../../foundation/filesystem/Filesystem.ts"
import { output } from "../server/launch.ts"
import type { Command, Formatter, Surroundings } from "./Formatter.ts"

type Find = Formatter["find"]

const helpTimeout = 10_000

/** Wherever it lies, as long as it is installed. */
const installed =
  (program: string, ...args: ReadonlyArray<string>): Find =>
  async () => {
    const path = which(program)
    return path === undefined ? undefined : [path, ...args, "$FILE"]
  }

const findUp = async (name: string, surroundings: Surroundings) => {
  const found = await Filesystem.findUp(name, surroundings.directory, surroundings.worktree)
  return found.filter(isTrustedIn(surroundings))
}

const textOfNearest = async (name: string, surroundings: Surroundings) => {
  const [nearest] = await findUp(name, surroundings)
  return nearest === undefined ? "" : Filesystem.readText(nearest)
}

const whereThereIs =
  (name: string, find: Find): Find =>
  async (surroundings) =>
    (await findUp(name, surroundings)).length > 0 ? find(surroundings) : undefined

type Manifest = Readonly<Record<string, Readonly<Record<string, unknown>> | undefined>> | null

/** The manifests that name the package, in one of these of their lists. */
const manifestsWith = async (
  pkg: string,
  name: string,
  lists: ReadonlyArray<string>,
  surroundings: Surroundings,
): Promise<number> => {
  const manifests = await Promise.all(
    (await findUp(name, surroundings)).map((path) => Filesystem.readJson(path).catch(() => null) as Promise<Manifest>),
  )
  return manifests.filter((manifest) => lists.some((list) => manifest?.[list]?.[pkg])).length
}

/** One of the registry, for projects that have it among their packages. */
const declared =
  (pkg: string, ...args: ReadonlyArray<string>): Find =>
  async (surroundings) => {
    const lists = ["dependencies", "devDependencies"]
    if ((await manifestsWith(pkg, "package.json", lists, surroundings)) === 0) return undefined
    const path = await surroundings.packageExecutable(pkg)
    return path === undefined ? undefined : [path, ...args, "$FILE"]
  }

const findBiome: Find = async (surroundings) => {
  const settings = await Promise.all(["biome.json", "biome.jsonc"].map((name) => findUp(name, surroundings)))
  if (settings.flat().length === 0) return undefined
  const path = await surroundings.packageExecutable("@biomejs/biome")
  return path === undefined ? undefined : [path, "format", "--write", "$FILE"]
}

const findPint: Find = async (surroundings) => {
  const count = await manifestsWith("laravel/pint", "composer.json", ["require", "require-dev"], surroundings)
  return count > 0 ? ["./vendor/bin/pint", "$FILE"] : undefined
}

const usesRuff = async (surroundings: Surroundings) => {
  if ((await textOfNearest("pyproject.toml", surroundings)).includes("[tool.ruff]")) return true
  const settings = await Promise.all(["ruff.toml", ".ruff.toml"].map((name) => findUp(name, surroundings)))
  if (settings.flat().length > 0) return true
  const lists = ["requirements.txt", "pyproject.toml", "Pipfile"]
  const texts = await Promise.all(lists.map((name) => textOfNearest(name, surroundings)))
  return texts.some((text) => text.includes("ruff"))
}

const findRuff: Find = async (surroundings) =>
  which("ruff") !== undefined && (await usesRuff(surroundings)) ? ["ruff", "format", "$FILE"] : undefined

const helpOf = (command: Command) => output(command, { abort: AbortSignal.timeout(helpTimeout) })

/** Older versions can't format, and where a project uses ruff, that is the one to ask. */
const findUv: Find = async (surroundings) => {
  const uv = which("uv")
  if (uv === undefined || (await findRuff(surroundings))) return undefined
  const { code } = await helpOf([uv, "format", "--help"])
  return code === 0 ? [uv, "format", "--", "$FILE"] : undefined
}

/** Another program has the same name. */
const findAir: Find = async () => {
  const air = which("air")
  if (air === undefined) return undefined
  const { code, text } = await helpOf([air, "--help"])
  const [title = ""] = text.split("\n")
  const isFormatter = code === 0 && title.includes("R language") && title.includes("formatter")
  return isFormatter ? [air, "format", "$FILE"] : undefined
}

const findOcamlformat: Find = async () =>
  which("ocamlformat") === undefined ? undefined : ["ocamlformat", "-i", "$FILE"]

const scripts = "js jsx mjs cjs ts tsx mts cts"
const web = `${scripts} html htm css scss sass less vue svelte json jsonc yaml yml toml xml md mdx graphql gql`
const python = "py pyi"
const ruby = "rb rake gemspec ru"

const formatter = (name: string, extensions: string, find: Find): Formatter => ({
  name,
  extensions: extensions.split(" ").map((extension) => `.${extension}`),
  find,
})

export const builtInFormatters: ReadonlyArray<Formatter> = [
  formatter("zig", "zig zon", installed("zig", "fmt")),
  formatter("uv", python, findUv),
  formatter("terraform", "tf tfvars", installed("terraform", "fmt")),
  formatter("standardrb", ruby, installed("standardrb", "--fix")),
  formatter("shfmt", "sh bash", installed("shfmt", "-w")),
  formatter("rustfmt", "rs", installed("rustfmt")),
  formatter("ruff", python, findRuff),
  formatter("rubocop", ruby, installed("rubocop", "--autocorrect")),
  formatter("air", "R", findAir),
  formatter("prettier", web, declared("prettier", "--write")),
  formatter("pint", "php", findPint),
  formatter("oxfmt", scripts, async (surroundings) =>
    surroundings.experimentalOxfmt ? declared("oxfmt")(surroundings) : undefined,
  ),
  formatter("ormolu", "hs", installed("ormolu", "-i")),
  formatter("ocamlformat", "ml mli", whereThereIs(".ocamlformat", findOcamlformat)),
  formatter("nixfmt", "nix", installed("nixfmt")),
  formatter("mix", "ex exs eex heex leex neex sface", installed("mix", "format")),
  formatter("latexindent", "tex", installed("latexindent", "-w", "-s")),
  formatter("ktlint", "kt kts", installed("ktlint", "-F")),
  formatter("htmlbeautifier", "erb html.erb", installed("htmlbeautifier")),
  formatter("gofmt", "go", installed("gofmt", "-w")),
  formatter("gleam", "gleam", installed("gleam", "format")),
  formatter("dfmt", "d", installed("dfmt", "-i")),
  formatter("dart", "dart", installed("dart", "format")),
  formatter("cljfmt", "clj cljs cljc edn", installed("cljfmt", "fix", "--quiet")),
  formatter(
    "clang-format",
    "c cc cpp cxx c++ h hh hpp hxx h++ ino C H",
    whereThereIs(".clang-format", installed("clang-format", "-i")),
  ),
  formatter("biome", web, findBiome),
]
