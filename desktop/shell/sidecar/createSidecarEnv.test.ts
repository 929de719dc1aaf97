import { expect, it } from "vitest"
import { createSidecarEnv } from "./createSidecarEnv.ts"

it("the engine inherits all but what is meant for the application, and its own settings win", () => {
  const env = { DEBUG: "*", LD_PRELOAD: "shim.so", HOME: "/home/ada", LANG: "de", NONE: undefined }
  expect(createSidecarEnv({ LANG: "en" }, env, "linux")).toStrictEqual({
    HOME: "/home/ada",
    LANG: "en",
    MALLOC_MMAP_THRESHOLD_: "32768",
  })
  expect(createSidecarEnv({ DEBUG: "engine" }, env, "darwin")).toStrictEqual({
    DEBUG: "engine",
    LD_PRELOAD: "shim.so",
    HOME: "/home/ada",
    LANG: "de",
  })
})
