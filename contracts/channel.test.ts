import { expect, it } from "vitest"
import { VANTELO_AGENT_THINKING_IPC } from "./agentEvents.ts"
import type { Channel } from "./channel.ts"
import { VANTELO_MODEL_SETTINGS_IPC } from "./modelSettings.ts"
import { VANTELO_PROJECT_IPC } from "./projectChannels.ts"
import { VANTELO_TEMPLATE_IPC } from "./templateChannels.ts"
import { issuesOf } from "./testing/issuesOf.ts"
import { VANTELO_WORKSPACE_IPC } from "./workspaceChannels.ts"

const areas: Record<string, Record<string, Channel>> = {
  project: VANTELO_PROJECT_IPC,
  workspace: VANTELO_WORKSPACE_IPC,
  "model-settings": VANTELO_MODEL_SETTINGS_IPC,
  template: VANTELO_TEMPLATE_IPC,
  "agent-thinking": VANTELO_AGENT_THINKING_IPC,
}

const rows = Object.entries(areas).flatMap(([area, table]) =>
  Object.entries(table).map(([key, channel]) => ({ area, key, channel })),
)

const kebab = (key: string) => key.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)

it("every channel is named for its area and its key", () => {
  const others = rows.filter(({ area, key, channel }) => channel.name !== `vantelo:${area}:${kebab(key)}`)
  expect(others.map(({ channel }) => channel.name)).toEqual(["vantelo:template:delete"])
})

it.each(rows)("$area $key speaks version 1 and fails with one of its codes alone", ({ channel }) => {
  const { request, response, errors } = channel
  for (const version of [undefined, 2, "1"]) {
    expect(issuesOf(request, { schemaVersion: version })).toContain("schemaVersion")
  }
  expect(errors[0]).toBe("INVALID_REQUEST")
  const failure = (code: string) => ({ schemaVersion: 1, ok: false, error: { code } })
  for (const code of errors) expect(response.parse(failure(code))).toEqual(failure(code))
  expect(issuesOf(response, failure("OUT_OF_COFFEE"))).toEqual(["error.code"])
})
