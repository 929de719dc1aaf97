// @vitest-environment node
import { expect, it } from "vitest"

const files = import.meta.glob<string>(["../**/*.css", "!../node_modules/**"], {
  query: "?raw",
  import: "default",
  eager: true,
})

it("gives a class its look in one file, so that no two parts of the window dress the same name", () => {
  const owners = new Map<string, Set<string>>()
  for (const [file, styles] of Object.entries(files)) {
    for (const [, name] of styles.matchAll(/^\.([\w-]+)(?=[,\s]*(?:\{|$))/gm)) {
      owners.set(name!, (owners.get(name!) ?? new Set()).add(file))
    }
  }
  expect(owners.size).toBeGreaterThan(100)
  expect([...owners].filter(([, users]) => users.size > 1)).toEqual([])
})
