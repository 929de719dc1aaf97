import { globSync, readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, it } from "vitest"
import { root } from "../step.ts"
import { ownProcesses } from "./contents.ts"

const rooms = "{desktop,engine}/**/*.ts"
const isNoSource = (file: string) =>
  /node_modules|\/dist\/|\/(testing|fixture|scripts)\/|\.(test|bench)\.ts$/.test(file)

/** How the sources name a module that they start. */
const started = /new URL\("(\.[^"]+\.ts)", import\.meta\.url\)/g

it("knows every module that the sources start by its address", () => {
  const files = globSync(rooms, { cwd: root }).filter((file) => !isNoSource(file))
  const found = files.flatMap((file) =>
    Array.from(readFileSync(join(root, file), "utf8").matchAll(started), ([, name]) => join(dirname(file), name!)),
  )
  expect(ownProcesses).toEqual(expect.arrayContaining(found))
})
