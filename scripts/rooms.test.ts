import { join } from "node:path"
import { RuleTester } from "oxlint/plugins-dev"
import { describe, it } from "vitest"
// @ts-expect-error: the linter loads plain JavaScript.
import plugin from "./rooms.lint.js"
import { root } from "./step.ts"

Object.assign(RuleTester, { describe, it })

const inFile = (file: string, specifier: string) => ({
  name: `${file} and ${specifier}`,
  filename: join(root, file),
  code: `import { one } from "${specifier}"`,
})
const refused = (file: string, specifier: string) => ({ ...inFile(file, specifier), errors: 1 })

new RuleTester().run("order", plugin.rules.order, {
  valid: [
    inFile("engine/tool/shell.ts", "../session/Session.ts"),
    inFile("engine/llm/Message.ts", "../foundation/event/Event.ts"),
    inFile("engine/session/Session.test.ts", "../loop/Loop.ts"),
    inFile("desktop/lifecycle/prompt.ts", "@vantelo/engine/client/Client"),
    inFile("desktop/shell/sidecar/sidecar.ts", "@vantelo/engine"),
    inFile("plugin/savePage.ts", "@vantelo/desktop/runtime/canonicalizeSvg"),
    inFile("renderer/shell/main.tsx", "solid-js"),
  ],
  invalid: [
    refused("engine/session/Session.ts", "../loop/Loop.ts"),
    refused("engine/llm/Message.ts", "../config/Config.ts"),
    refused("engine/foundation/lock/Flock.ts", "../event/Event.ts"),
    refused("desktop/app/engineServer.ts", "@vantelo/engine"),
    refused("desktop/storage/dualWrite.ts", "../runtime/presence.ts"),
    refused("plugin/savePage.ts", "@vantelo/desktop/host/Host"),
    refused("renderer/shell/main.tsx", "../../desktop/files/paths.ts"),
    refused("contracts/project.ts", "@vantelo/engine/client/Client"),
    { ...refused("engine/tool/shell.ts", ""), code: 'type Loop = import("../loop/Loop.ts").Loop' },
  ],
})
