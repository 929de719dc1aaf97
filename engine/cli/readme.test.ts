/** Whoever copies the lines of the README has to get what they promise. */
import { execFile } from "node:child_process"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { promisify } from "node:util"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../desktop/testing/temporaryFolder.ts"
import * as TestRepository from "../git/testing/TestRepository.ts"
import { call, type Script } from "../testing/answers.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"

const root = join(import.meta.dirname, "../..")
const readme = readFileSync(join(root, "engine/README.md"), "utf8")
const block = (language: string) => new RegExp(`\`\`\`${language}\n(.*?)\`\`\``, "s").exec(readme)![1]!

const mistake = "export const size: number = 'large'"

/** Asks both servers of the README's project for something, then repeats what they said. */
const script: Script = ({ results }) =>
  results.length > 0
    ? results.map(({ output }) => output).join("\n")
    : [call("everything_echo", { message: "from afar" }), call("write", { filePath: "size.ts", content: mistake })]

it.skipIf(process.platform === "win32")(
  "the lines of the README do what they say",
  async () => {
    using home = temporaryFolder({ "my-project/tessaret.json": block("json") })
    await using model = await ScriptedModel.open(script)
    const project = TestRepository.at(join(home.path, "my-project"))
    project.git("init", "--quiet")
    project.commit({})
    // Its own directories lie at home, unless the environment names others.
    const outer = Object.entries(process.env).filter(([name]) => !/^(XDG|TESSARET)_/.test(name))
    const env = { ...Object.fromEntries(outer), HOME: home.path, MODEL_URL: model.baseURL, MODEL_KEY: "key" }
    const run = async (lines: string) => (await promisify(execFile)("bash", ["-ec", lines], { cwd: root, env })).stdout
    try {
      const printed = (await run(block("sh"))).trim().split("\n")
      const page = new URL(printed.pop()!)
      const [answer, prompt, mcp, lsp, terminal, tree] = printed.map((line) => JSON.parse(line))
      expect(JSON.stringify(answer.parts)).toMatch(/from afar.*'string' is not assignable to type 'number'/)
      expect(mcp).toEqual({ everything: { status: "connected" } })
      expect(lsp).toContainEqual(expect.objectContaining({ id: "typescript", status: "connected" }))
      expect(terminal).toMatchObject({ status: "running", cwd: project.root })
      expect(tree.branch).toBe("tessaret/second")
      expect(JSON.parse(project.read("api.json")).paths).toHaveProperty("/api/session")

      const password = (await run("npm run -s engine service get password")).trim()
      const authorization = `Basic ${btoa(`tessaret:${password}`)}`
      const read = async (path: string) =>
        (await fetch(new URL(path, page), { headers: { authorization, accept: "text/html,*/*" } })).text()
      expect(await read(page.pathname)).toContain("<script")
      const said = () => read(`/api/session/${prompt.data.sessionID}/message`)
      await expect.poll(said, { timeout: 30_000 }).toContain("from afar")
    } finally {
      await run("npm run -s engine service stop")
    }
  },
  120_000,
)
