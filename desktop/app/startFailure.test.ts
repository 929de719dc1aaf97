import { join } from "node:path"
import { expect, it } from "vitest"
import { explainStartFailure } from "./startFailure.ts"

const failure = (facts: object, message = "it failed") => Object.assign(new Error(message), facts)

it.each([
  [failure({ code: "ENOSPC", path: "/data/logs" }), "en", /^The disk is full\. .+ \/data\/logs, then start/],
  [failure({ errcode: 4874 }, "disk I/O error"), "en", /^The disk is full\./],
  [failure({ errcode: 1544 }, "attempt to write a readonly database"), "en", /may not write to/],
  [failure({ errcode: 14 }, "unable to open database file"), "en", /may not write to/],
  [new Error("outer", { cause: failure({ code: "EACCES", path: "/data" }) }), "en", /may not write to \/data\./],
  [failure({ code: "ENOENT", syscall: "mkdir", path: "/data" }), "en", /may not write to \/data\./],
  [
    failure({ code: "ENOTDIR", path: join(import.meta.filename, "logs/1") }),
    "zh",
    /有一个文件：.+startFailure\.test\.ts。/,
  ],
  [failure({}, "The browser did not start"), "en", /^The browser did not start\n\nStart Vantelo again/],
] as const)("%s is explained with its place and what to do", (error, language, expected) => {
  expect(explainStartFailure(error, language).text).toMatch(expected)
})
