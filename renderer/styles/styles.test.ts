// @vitest-environment node
import { globSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"

const renderer = join(import.meta.dirname, "..")

it("gives a class its look in one file, so that no two parts of the window dress the same name", () => {
  const owners = new Map<string, Set<string>>()
  for (const file of globSync("**/*.css", { cwd: renderer, exclude: ["node_modules"] })) {
    const names = readFileSync(join(renderer, file), "utf8").matchAll(/^\.([\w-]+)(?=[,\s]*(?:\{|$))/gm)
    for (const [, name] of names) owners.set(name!, (owners.get(name!) ?? new Set()).add(file))
  }
  expect(owners.size).toBeGreaterThan(100)
  expect([...owners].filter(([, files]) => files.size > 1)).toEqual([])
})
