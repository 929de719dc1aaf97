import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterEach, expect, it } from "vitest"
import { isModuleOf } from "./isModuleOf.ts"
import { servers } from "./servers.ts"

let root = ""

afterEach(() => rmSync(root, { recursive: true, force: true }))

/** Where the server sees the project of a file, below the working tree; the directory "app" is open. */
const rootOf = async (id: string, file: string, files: ReadonlyArray<string | readonly [string, string]>) => {
  root = realpathSync(mkdtempSync(join(tmpdir(), "roots-")))
  for (const [path, text] of files.map((entry) => (typeof entry === "string" ? ([entry, ""] as const) : entry))) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const instance = { directory: join(root, "app"), worktree: root, project: { id: "p", worktree: root } }
  const found = await servers.find((server) => server.id === id)!.root(join(root, file), instance)
  return found?.slice(root.length + 1)
}

const workspace = ["app/Cargo.toml", "[workspace]"] as const
const parentPom = (module: string) => ["app/pom.xml", `<modules><module>${module}</module></modules>`] as const

it.each<[string, string, ReadonlyArray<string | readonly [string, string]>, string | undefined]>([
  ["typescript", "app/a/b/c.ts", ["app/a/package-lock.json"], "app/a"],
  ["typescript", "app/a/b/c.ts", [], "app"],
  ["typescript", "app/a/b/c.ts", ["app/deno.json", "app/a/b/yarn.lock"], undefined],
  ["deno", "app/a/c.ts", ["app/deno.json"], "app"],
  ["deno", "app/a/c.ts", ["deno.json"], undefined],
  ["csharp", "app/a/b/c.cs", ["app/a/Shop.sln"], "app/a"],
  ["prisma", "app/a/c.prisma", ["app/package.json", "app/a/schema.prisma"], undefined],
  ["gopls", "app/a/b/c.go", ["app/a/b/go.mod", "app/a/go.work"], "app/a"],
  ["gopls", "app/a/b/c.go", ["app/a/b/go.mod"], "app/a/b"],
  ["rust", "app/a/src/c.rs", ["app/a/Cargo.toml", workspace], "app"],
  ["rust", "app/a/src/c.rs", ["app/a/Cargo.toml"], "app/a"],
  ["jdtls", "app/a/b/C.java", ["app/a/gradlew", "app/settings.gradle"], "app"],
  ["jdtls", "app/a/b/C.java", ["app/a/b/pom.xml", parentPom("./a/b/")], "app"],
  ["jdtls", "app/a/b/C.java", ["app/a/b/pom.xml", parentPom("other")], "app/a/b"],
  ["jdtls", "app/a/b/C.java", [], undefined],
  ["kotlin-ls", "app/a/b/c.kt", ["app/a/build.gradle.kts", "app/settings.gradle.kts"], "app"],
  ["nixd", "app/c.nix", ["app/flake.nix"], ""],
  ["nixd", "app/a/c.nix", ["app/a/flake.nix"], "app/a"],
  ["terraform", "app/a/c.tf", ["app/.terraform.lock.hcl", "app/a/c.tf"], "app"],
  ["haskell-language-server", "app/a/b/c.hs", ["app/a/shop.cabal"], "app/a"],
])("a %s project begins where its marks are: %s, %o", async (id, file, files, expected) => {
  expect(await rootOf(id, file, files)).toBe(expected)
})

it.each([
  ["<modules>\n<module> .\\a\\b </module></modules>", true],
  ["<modules><!-- <module>a/b</module> --></modules>", false],
  ["<modules><module>a</module></modules><module>a/b</module>", false],
])("a Maven module is one that its parent names: %s", (pom, expected) => {
  expect(isModuleOf(pom, "a/b")).toBe(expected)
})
