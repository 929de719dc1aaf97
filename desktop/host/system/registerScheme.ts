import { mkdir, writeFile } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { runProgram } from "../../process/runProgram.ts"
import { ownProgram } from "./startAgain.ts"

export interface SchemeHandler {
  readonly scheme: string
  readonly id: string
  readonly name: string
}

/** Has the system start the application, with the address as its last argument, for each address of the scheme. */
export const registerScheme = async (handler: SchemeHandler): Promise<boolean> =>
  (await registrations[process.platform]?.(handler)) ?? false

/** A Mac asks for an application bundle, which this is not. */
const registrations: Partial<Record<NodeJS.Platform, (handler: SchemeHandler) => Promise<boolean>>> = {
  async linux({ scheme, id, name }) {
    const file = `${id}.desktop`
    const addresses = `x-scheme-handler/${scheme}`
    // An installed package has an entry of its own, which goes with it. One in the user's home would stay.
    const { output } = await runProgram(["xdg-mime", "query", "default", addresses])
    if (!["", file].includes(output.trim())) return true
    const folder = join(process.env["XDG_DATA_HOME"] || join(homedir(), ".local/share"), "applications")
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, file), desktopEntry(name, scheme))
    return (await runProgram(["xdg-mime", "default", file, addresses])).code === 0
  },
  async win32({ scheme, name }) {
    const key = `HKCU\\Software\\Classes\\${scheme}`
    const command = [...ownProgram(), "%1"].map((part) => `"${part}"`).join(" ")
    const entries = [
      [key, "/ve", "/d", `URL:${name}`],
      [key, "/v", "URL Protocol", "/d", ""],
      [`${key}\\shell\\open\\command`, "/ve", "/d", command],
    ]
    const results = await Promise.all(entries.map((entry) => runProgram(["reg.exe", "add", ...entry, "/f"])))
    return results.every(({ code }) => code === 0)
  },
}

const desktopEntry = (name: string, scheme: string) =>
  [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${name}`,
    `Exec=${ownProgram().map(quote).join(" ")} %u`,
    "NoDisplay=true",
    `MimeType=x-scheme-handler/${scheme};`,
    "",
  ].join("\n")

/** Each argument of an "Exec" line in double quotes. The file's own escaping doubles the backslashes once more. */
const quote = (argument: string) =>
  `"${argument
    .replaceAll(/["`$\\]/g, "\\$&")
    .replaceAll("\\", "\\\\")
    .replaceAll("%", "%%")}"`
