import { chmodSync } from "node:fs"
import { delimiter, join } from "node:path"
import { vi } from "vitest"
import { temporaryFolder } from "../../../testing/temporaryFolder.ts"

const engine = join(import.meta.dirname, "../../../../engine/cli/main.ts")

/**
 * Speaks UTF-16 itself, as that of Windows, complains in Russian, and gives each distribution a home of its own. Windows makes one line of all
 * arguments, which a shell of the distribution then reads.
 */
const wsl = (root: string) => String.raw`#!/bin/bash
say() { printf "$1" | iconv -f UTF-8 -t UTF-16LE; }
complain() { if [ "$WSL_UTF8" = 1 ]; then printf "$1"; else say "$1"; fi; }
case "$1 $2" in
  "--version ") say 'WSL version: 2.4.4.0\r\nKernel version: 5.15\r\n' ;;
  "--list --verbose") say '  NAME            STATE           VERSION\r\n* Ubuntu          Running         2\r\n  Debian          Stopped         2\r\n' ;;
  "--list --online") say 'Install using wsl.exe --install <Distro>.\r\n\r\nNAME      FRIENDLY NAME\r\nDebian    Debian GNU/Linux\r\n' ;;
  "--install -d") mkdir "${root}/$3" ;;
  -d*)
    home="${root}/$2"
    [ -d "$home" ] || { complain 'Нет дистрибутива с таким именем.\r\n'; exit 255; }
    shift 3
    line=
    for word; do
      if [[ "$word" =~ [[:space:]\"] ]]; then word="\"$(sed -E 's/(\\*)"/\1\1\\"/g' <<< "$word")\""; fi
      line+="$word "
    done
    exec env -u XDG_DATA_HOME -u XDG_CONFIG_HOME -u XDG_CACHE_HOME HOME="$home" bash -c "$line" ;;
esac
`

/**
 * A `wsl` for systems without one: `using _ = standInWsl()`. Ubuntu has the engine and a greeting, Debian has nothing, in Broken the
 * engine only complains, and in Silent it tells its process id and never answers.
 */
export const standInWsl = () => {
  const program = ".tessaret/bin/tessaret"
  const folder = temporaryFolder({
    [`Ubuntu/${program}`]: `#!/bin/sh\nexec "${process.execPath}" "${engine}" "$@"\n`,
    [`Broken/${program}`]: "#!/bin/sh\nseq 1 20\necho\nprintf last\nexit 3\n",
    [`Silent/${program}`]: "#!/bin/sh\necho $$\nexec sleep 60\n",
    "Ubuntu/.profile": "echo; echo Welcome to Ubuntu",
    "Debian/.profile": "",
  })
  const tool = temporaryFolder({ wsl: wsl(folder.path), "System32/wsl.exe": wsl(folder.path) })
  for (const file of [
    ...["wsl", "System32/wsl.exe"].map((name) => join(tool.path, name)),
    ...["Ubuntu", "Broken", "Silent"].map((name) => join(folder.path, name, program)),
  ]) {
    chmodSync(file, 0o755)
  }
  vi.stubEnv("PATH", `${tool.path}${delimiter}${process.env["PATH"]}`)
  vi.stubEnv("SystemRoot", tool.path)
  return {
    [Symbol.dispose]: () => {
      vi.unstubAllEnvs()
      folder[Symbol.dispose]()
      tool[Symbol.dispose]()
    },
  }
}
