/*
 * Builds scripts with Vite in memory, runs them as text and watches through a fake host what they
 * do. The first test feeds invented modules to `madeWhenUsed` in two formats and follows when
 * their constants are made; the second builds the bridge with its own configuration and calls
 * members of the API that it publishes.
 */
import { build, type Plugin, type Rolldown } from "vite"
import { expect, it, vi } from "vitest"
import type { VanteloBridge } from "../../../renderer/bridge/VanteloBridge.ts"
import type { BridgeHost } from "../../host/Host.ts"
import { madeWhenUsed } from "./madeWhenUsed.ts"

const scriptOf = async (options: Parameters<typeof build>[0]) => {
  // With `write: false` the build returns its output and leaves the disk alone. One library format
  // gives an array with one result, whose first entry is the chunk.
  const result = await build({ ...options, logLevel: "error", build: { ...options?.build, write: false } })
  const [{ output }] = result as [Rolldown.RolldownOutput]
  return output[0].code
}

/** What the script publishes, run as the host runs it. */
const published = <Api>(script: string, globals: Readonly<Record<string, unknown>>) => {
  let api: unknown
  const host = { publish: (_name: string, value: unknown) => void (api = value), ...globals }
  // oxlint-disable-next-line no-implied-eval, no-new-func -- the text is our own
  new Function("host", script)(host)
  return api as Api
}

/**
 * `madeWhenUsed` matches only the two paths below `/contracts/`. Each `host.make` call notes a
 * name at the moment its value is made, so the order of the calls is the order of making.
 */
const modules: Readonly<Record<string, string>> = {
  "/contracts/colours.ts": `
    const make = (name: string) => (host.make(name), { name })
    export const red = make("red"), blue = make("blue") as { readonly name: string }
    export const palette =
      // The order of the pages.
      [red, make("white")] as const
    export let last = make("first")
    export const replaceLast = () => { last = make("next") }
  `,
  "/contracts/shapes.ts": `
    import { blue } from "/contracts/colours.ts"
    export const square = { side: host.make("square"), blue }
  `,
  "/main.ts": `
    import { blue, last, palette, red, replaceLast } from "/contracts/colours.ts"
    host.publish("api", {
      palette: () => palette,
      record: () => ({ red }),
      shadowed: (red: string) => {
        var blue, palette
        blue = palette = 1
        return { red, blue, palette }
      },
      replaced: () => (replaceLast(), last.name),
      square: async () => (await import("/contracts/shapes.ts")).square,
    })
  `,
}

const given: Plugin = {
  name: "given",
  enforce: "pre",
  // Undefined leaves other ids to Vite's own resolving.
  resolveId: (id) => (id in modules ? id : undefined),
  load: (id) => modules[id],
}

it.each(["iife", "es"] as const)("%s: each constant is made once, when it is first used", async (format) => {
  const make = vi.fn<(name: string) => void>()
  const made = () => make.mock.calls.map(([name]) => name)
  const script = await scriptOf({
    configFile: false,
    plugins: [given, madeWhenUsed],
    build: {
      minify: false,
      lib: { entry: "/main.ts", formats: [format], name: "colours" },
      rolldownOptions: { output: { codeSplitting: false } },
    },
  })
  const api = published<any>(script, { make })
  // `last` is declared with `let`, so the plugin leaves it alone and it is made while the script
  // loads; the constants wait.
  expect(made()).toEqual(["first"])
  // A parameter and local variables that are named like constants keep their own values, and
  // reading them makes nothing.
  expect(api.shadowed("my own")).toEqual({ red: "my own", blue: 1, palette: 1 })
  expect(api.replaced()).toBe("next")
  expect(made()).toEqual(["first", "next"])
  // The first use of `palette` makes `red` and then `white`; `record` gets the same `red` object
  // and makes no second one.
  expect(api.palette()[0]).toBe(api.record().red)
  expect(api.palette()).toBe(api.palette())
  expect(made().slice(2)).toEqual(["red", "white"])
  // `side` stands before `blue` in the record, so `square` is made first and `blue` on the way.
  expect((await api.square()).blue).toEqual({ name: "blue" })
  expect(made().slice(4)).toEqual(["square", "blue"])
})

it("the bridge as it is built checks what it sends and what it receives", async () => {
  const invoke = vi.fn<BridgeHost["invoke"]>()
  const script = await scriptOf({ configFile: `${import.meta.dirname}/vite.config.ts` })
  const api = published<VanteloBridge>(script, { invoke, on: () => () => {} })
  // The check throws at once instead of rejecting a promise, so nothing has been sent.
  expect(() => api.vanteloTemplates.pause("a/b")).toThrow("draftId")
  expect(invoke).not.toHaveBeenCalled()
  const refused = { schemaVersion: 1, ok: false, error: { code: "PROJECT_NOT_FOUND" } }
  // One answer for each call below: the first code is known to the channel, the second is not.
  invoke.mockResolvedValueOnce(refused).mockResolvedValueOnce({ ...refused, error: { code: "SOMETHING_ELSE" } })
  expect(await api.vanteloProjects.deleteProject(" a ")).toEqual(refused)
  // The id was trimmed from ` a ` to `a` before it was sent.
  expect(invoke).toHaveBeenLastCalledWith("vantelo:project:delete", { schemaVersion: 1, projectId: "a" })
  await expect(api.vanteloProjects.deleteProject("a")).rejects.toThrow("code")
})
