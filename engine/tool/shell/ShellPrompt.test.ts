import { assert, describe, it } from "@effect/vitest"
import { Path } from "../../foundation/environment/Global.ts"
import * as ShellPrompt from "./ShellPrompt.ts"

const limits = { maxLines: 100, maxBytes: 5000 }
const describeFor = (shell: string, platform = "linux") =>
  ShellPrompt.render(shell, platform, limits, 90_000).description

const chained = "cmd1; if ($?) { cmd2 }"

describe("the description of the shell tool", () => {
  it.each([
    [
      "zsh",
      "linux",
      ["given bash command", "OS: linux, Shell: zsh", "`git add . && git commit", "`cd <directory>"],
      [chained],
    ],
    ["pwsh", "linux", ["given PowerShell (7+) command", `"project/src" && pytest`, "New-Item before"], [chained, "\\"]],
    ["powershell", "win32", ["Windows PowerShell (5.1)", chained, `"project\\src"; if ($?) {`], ["`git add . &&"]],
    ["cmd", "win32", ["given cmd.exe command", "if exist", "mkdir out && dir out"], [chained]],
  ])("suits %s", (shell, platform, present, absent) => {
    const description = describeFor(shell, platform)
    for (const words of [...present, Path.tmp, "100 lines or 5000 bytes", "after 90000 ms"])
      assert.include(description, words)
    for (const words of [...absent, "${", "undefined"]) assert.notInclude(description, words)
  })
})
