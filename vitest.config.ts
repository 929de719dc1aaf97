import { join } from "node:path"
import { defineConfig } from "vitest/config"

const rooms = ["contracts", "engine", "desktop", "plugin", "scripts", "runtime"]

// What the engine would keep in the user's home, it keeps here while tests run.
const home = join(import.meta.dirname, ".cache", "tests")
const env = Object.fromEntries(
  ["DATA", "CONFIG", "CACHE", "STATE"].map((kind) => [`XDG_${kind}_HOME`, join(home, kind.toLowerCase())]),
)

/** While all cores are busy, threads that collect garbage and optimize beside the tests cost more than they save. */
const execArgv = ["--single-threaded"]

/**
 * Three kinds of test, told apart by name: `*.test.ts` runs in Node beside its code, those of the renderer in a
 * simulated page, and `*.app.test.ts` drives the whole application in a real browser.
 */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "code",
          env,
          execArgv,
          include: rooms.map((room) => `${room}/**/*.test.ts`),
          exclude: ["**/node_modules/**", "**/*.app.test.ts"],
          isolate: false,
          // Programs start slowly while everything else runs, too.
          testTimeout: 60_000,
        },
      },
      "renderer/vite.config.ts",
      {
        test: {
          name: "application",
          env,
          execArgv,
          include: rooms.map((room) => `${room}/**/*.app.test.ts`),
          // Few at a time, since each file starts the whole application.
          maxWorkers: 5,
          isolate: false,
          // With words, those of the code come first.
          sequence: { groupOrder: 1 },
          testTimeout: 90_000,
          hookTimeout: 90_000,
        },
      },
    ],
  },
})
