/*
 * Checks that calibration can't be loaded while a delivered deck is being generated again, and can
 * be once it is complete.
 */
import { expect, it } from "vitest"
import { openCalibration } from "../../calibration/workspace/testing/openCalibration.ts"
import { openGeneratedDeck } from "../../lifecycle/testing/openGeneratedDeck.ts"
import { createVanteloCalibrationIpcHandlers } from "./createVanteloCalibrationIpcHandlers.ts"
import type { VanteloDesktopWorkspaceService } from "./VanteloDesktopWorkspaceService.ts"

it("says of a deck that is drawn again after its export that nobody can polish it yet", async () => {
  using deck = await openGeneratedDeck()
  await deck.check()
  await deck.deliver()
  const { database } = deck.storage
  const reported: string[] = []
  // Only `calibration` is filled in, as the handler under test needs no other part.
  const workspaces = { calibration: openCalibration(database) } as Partial<VanteloDesktopWorkspaceService>
  const handlers = createVanteloCalibrationIpcHandlers(workspaces as VanteloDesktopWorkspaceService, (operation) =>
    reported.push(operation),
  )
  const load = () => handlers.calibrationLoad({ schemaVersion: 1, projectId: deck.id }, undefined!)
  // Sets the status directly, without running a generation.
  database.exec("UPDATE projects SET status = 'GENERATING'")
  // `reported` must stay empty: a deck that isn't ready is an ordinary answer, not a failure to
  // report.
  expect([await load(), reported]).toMatchObject([{ ok: false, error: { code: "CALIBRATION_NOT_READY" } }, []])
  database.exec("UPDATE projects SET status = 'COMPLETED'")
  expect(await load()).toMatchObject({ ok: true })
})
