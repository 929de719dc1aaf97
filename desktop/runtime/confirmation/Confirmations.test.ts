/*
 * Runs Confirmations against a small script that stands where the pack's server command would be,
 * while an injected fetch plays the server's answers. Nothing really listens on the port, so the
 * two sides can be set apart: the script decides whether starting and stopping succeed, the fetch
 * what the client gets to hear. When called with --shutdown, the script leaves a file named
 * stopped in the project, and that file shows whether the command was used.
 */
import { existsSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { runnerFor } from "../deck/RuntimeTask.ts"
import { projectWithPack } from "../testing/projectWithPack.ts"
import { Confirmations } from "./Confirmations.ts"

/** A command that leaves in the project how often it was asked to stop, and does what the test needs. */
const command = (body: string) => ({
  "confirm_ui/server.py": `
import sys, pathlib
stopping = "--shutdown" in sys.argv
if stopping: pathlib.Path(sys.argv[1], "stopped").touch()
${body}`,
})

const answer = (body: object) => async () => Response.json(body)
const healthOf = (project: string) => ({
  status: "ok",
  service: "confirm_ui",
  pid: 1,
  project,
  recommendations: false,
  stage: null,
})

/** A server that is only told about, and the project for which it would run. */
const open = (body: string) => {
  const { path, task, ...rest } = projectWithPack(command(body))
  const prepare = async () => ({ runner: runnerFor(task), runtimeVersion: "6.4.0" })
  return { ...rest, path, project: task.project, prepare, wasStopped: () => existsSync(join(path, "stopped")) }
}

describe("a confirmation server", () => {
  it("that serves another project is stopped and refused", async () => {
    using place = open("")
    const confirmations = new Confirmations(answer(healthOf("/other")))
    await expect(confirmations.start(place.project, place.prepare)).rejects.toMatchObject({
      code: "CONFIRM_UI_INVALID_RESPONSE",
      message: "Confirm UI health response is bound to another project: /other",
    })
    // The command itself succeeded here, and only the health answer was wrong, so startServer has
    // to stop what it had started before it passes the failure on.
    expect(place.wasStopped()).toBe(true)
  })

  it("that doesn't start says why, and can be started again", async () => {
    // In Python, sys.exit with a text prints it to stderr and ends with code 1, which is how "no
    // port" gets into the message.
    using place = open('sys.exit("no port")')
    const confirmations = new Confirmations(answer(healthOf(place.path)))
    const failure = { code: "CONFIRMATION_START_FAILED", message: expect.stringMatching(/failed to start: no port$/) }
    await expect(confirmations.start(place.project, place.prepare)).rejects.toMatchObject(failure)
    // A project that is still marked as starting would be refused with the same code, so it is the
    // message that proves that the mark is gone.
    await expect(confirmations.start(place.project, place.prepare)).rejects.toMatchObject(failure)
  })

  it("that ignores the request to end is ended by its command", async () => {
    using place = open("")
    // Every request gets the healthy answer, also after the shutdown request, so polling never
    // sees an end and stop has to turn to the command.
    const confirmations = new Confirmations(answer(healthOf(place.path)))
    const { id } = await confirmations.start(place.project, place.prepare)
    await confirmations.stop(id)
    expect(place.wasStopped()).toBe(true)
    // A stop that succeeded forgets the session, so its id is unknown from then on.
    await expect(confirmations.stop(id)).rejects.toMatchObject({ code: "CONFIRMATION_NOT_FOUND" })
  })

  it("that cannot be ended stays known", async () => {
    // Starting still succeeds, because the script fails only when it is called with --shutdown.
    using place = open('if stopping: sys.exit("still busy")')
    const requests = { fail: false }
    const confirmations = new Confirmations(async () => {
      if (requests.fail) throw new Error("connection refused")
      return Response.json(healthOf(place.path))
    })
    const { id } = await confirmations.start(place.project, place.prepare)
    // From here the shutdown request itself fails, so stop goes to the command without polling,
    // and keeps the request's error as the cause.
    requests.fail = true
    // If the first failure removed the session, the second round would get CONFIRMATION_NOT_FOUND
    // instead.
    for (const _attempt of ["first", "second"]) {
      await expect(confirmations.stop(id)).rejects.toMatchObject({
        code: "CONFIRMATION_STOP_FAILED",
        message: "DAZ Urezid Confirm UI failed to stop: still busy",
        cause: { code: "CONFIRM_UI_HTTP_ERROR" },
      })
    }
  })
})
