import { expect, it } from "vitest"
import { executableAmong } from "./resolveWindowsAppPath.ts"

const disk = (contents: Readonly<Record<string, string>>) => ({
  exists: (path: string) => path in contents,
  read: (path: string) => contents[path] ?? "",
  names: (folder: string) =>
    Object.keys(contents)
      .filter((path) => path.startsWith(`${folder}\\`))
      .map((path) => path.slice(folder.length + 1))
      .filter((name) => !name.includes("\\")),
})

it.each([
  ["the program itself", "C:\\a\\tool\r\n C:\\b\\TOOL.EXE \r\n", {}, "C:\\b\\TOOL.EXE"],
  [
    "the program that a script names",
    "C:\\a\\bin\\tool.cmd",
    { "C:\\a\\bin\\tool.cmd": '@"%~DP0./..\\app/tool.exe" %*', "C:\\a\\app\\tool.exe": "" },
    "C:\\a\\app\\tool.exe",
  ],
  [
    "the program that the script beside it names",
    "C:\\a\\tool",
    { "C:\\a\\tool.bat": 'start "" "D:\\t.exe"', "D:\\t.exe": "" },
    "D:\\t.exe",
  ],
  [
    "a program of that name nearby",
    "C:\\a\\b\\bin\\my-tool.cmd",
    { "C:\\a\\b\\bin\\my-tool.cmd": '"gone.exe"', "C:\\a\\-.exe": "", "C:\\a\\My Tool 2.exe": "" },
    "C:\\a\\My Tool 2.exe",
  ],
  ["whatever was found", "C:\\a\\tool.py", { "C:\\a\\other.exe": "" }, "C:\\a\\tool.py"],
  ["nothing", "\r\n", {}, null],
])("Windows opens %s", (_what, found, contents, expected) => {
  const name = found.includes("my-tool") ? "My Tool" : "tool"
  expect(executableAmong(name, found, disk(contents))).toBe(expected)
})
