import { cleanup, fireEvent, screen, within } from "@solidjs/testing-library"
import { beforeEach, expect, it, vi } from "vitest"
import { exampleCalibrationStates } from "../../testing/exampleCalibrationStates.ts"
import { button, later, openPage, press, see, settled, t } from "../../testing/openPage.tsx"
import { createAgentThinkingTracker } from "../shared/AgentThinkingTracker.ts"
import { createDeliveryCalibrationUiService } from "../shared/deliveryCalibrationUiService.ts"
import { DeliveryCalibrationPage } from "./DeliveryCalibrationPage.tsx"

const onUnsafeChange = vi.fn()

const members = ["executeCalibration", "startCalibrationTask", "startExportPresentation", "loadCalibration"] as const

const open = (calibration?: keyof ReturnType<typeof exampleCalibrationStates>, preserveText = false) =>
  openPage(
    (api) => {
      for (const name of members) vi.spyOn(api.vanteloWorkspaces, name)
      return (
        <DeliveryCalibrationPage
          projectId="project-00"
          service={createDeliveryCalibrationUiService(api.vanteloWorkspaces)}
          thinking={createAgentThinkingTracker({ service: undefined, projectId: "project-00" })}
          t={t}
          preserveText={preserveText}
          onUnsafeChange={onUnsafeChange}
        />
      )
    },
    calibration && { calibration: exampleCalibrationStates()[calibration] },
  )

type Api = ReturnType<typeof open>

const commands = (api: Api) =>
  vi.mocked(api.vanteloWorkspaces.executeCalibration).mock.calls.map(([{ command }]) => {
    if (command.type !== "APPLY_ELEMENT_CHANGE") return command.type
    const { elementId: _id, ...change } = command.change
    return change
  })
const selectTitle = async () => {
  fireEvent.click((await screen.findAllByRole("button", { name: t("calibration.element.text") }))[0]!)
  await settled()
}
const title = () => screen.getAllByRole("button", { name: t("calibration.element.text") })[0]!
const textField = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: t("calibration.text") })
const type = async (value: string) => {
  fireEvent.input(textField(), { target: { value } })
  await settled()
}
const wait = async (milliseconds: number) => {
  await vi.advanceTimersByTimeAsync(milliseconds)
  await settled()
}
const pageButton = (name: RegExp) => within(screen.getByRole("navigation")).getByRole("button", { name })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true })
  onUnsafeChange.mockClear()
  return () => vi.useRealTimers()
})

it("sends what is typed after a pause, as one change, and lets nobody lose the field's own words meanwhile", async () => {
  const api = open()
  await selectTitle()
  await type("Revenue")
  await type("Revenue ")
  expect(commands(api)).toEqual([])
  await wait(400)
  expect(commands(api)).toEqual([{ kind: "TEXT", value: "Revenue " }])
  expect(textField().value).toBe("Revenue ")
  expect(onUnsafeChange.mock.lastCall).toEqual([false])
})

it("moves at once where the user sees it, and sends a burst of steps as one", async () => {
  const api = open()
  await selectTitle()
  const start = Number(title().dataset["x"])
  for (const shiftKey of [false, false, true]) fireEvent.keyDown(title(), { key: "ArrowRight", shiftKey })
  await settled()
  expect(Number(title().dataset["x"])).toBe(start + 12)
  await wait(100)
  expect(commands(api)).toEqual([{ kind: "MOVE", dx: 12, dy: 0 }])
  expect(Number(title().dataset["x"])).toBe(start + 12)
})

it("stores words and a version before it turns the page", async () => {
  const api = open()
  await selectTitle()
  await type("New")
  fireEvent.click(pageButton(/Margin/))
  await wait(0)
  await wait(0)
  expect(commands(api)).toEqual([{ kind: "TEXT", value: "New" }, "CHECKPOINT_DRAFT", "SET_FOCUS"])
  await see(t("calibration.selectElement"))
})

it("stores words on the page that they were written on, though the next one comes meanwhile", async () => {
  const api = open()
  await selectTitle()
  const { mock, ...execute } = vi.mocked(api.vanteloWorkspaces.executeCalibration)
  const turn = async (page: HTMLElement) => {
    fireEvent.click(page)
    await wait(0)
    await wait(0)
    return mock.results.at(-1)!.value
  }
  const turned = await turn(pageButton(/Margin/))
  await turn(within(screen.getByRole("navigation")).getAllByRole("button")[0]!)
  const [{ command: back }] = mock.lastCall!
  await selectTitle()
  const { promise, answer } = later<typeof turned>()
  execute.mockReturnValueOnce(promise)
  void turn(pageButton(/Margin/))
  await wait(0)
  await type("New")
  answer(turned)
  await wait(400)
  expect(mock.lastCall![0].command).toMatchObject({
    type: "APPLY_ELEMENT_CHANGE",
    pageId: back.type === "SET_FOCUS" && back.focus.pageId,
  })
})

it("locks nothing when the last words can't be stored after the page is gone", async () => {
  const api = open()
  await selectTitle()
  await type("New")
  vi.spyOn(console, "error").mockImplementation(() => {})
  vi.mocked(api.vanteloWorkspaces.executeCalibration).mockRejectedValueOnce(new Error("lost"))
  cleanup()
  await wait(0)
  expect(commands(api)).toEqual([{ kind: "TEXT", value: "New" }])
  expect(onUnsafeChange.mock.lastCall).toEqual([false])
})

it("warns when a change may be lost, stays on the page, and saves again", async () => {
  const api = open()
  await selectTitle()
  vi.spyOn(console, "error").mockImplementation(() => {})
  vi.mocked(api.vanteloWorkspaces.executeCalibration).mockRejectedValueOnce(new Error("lost"))
  await press(t("calibration.layer.forward"))
  await see(t("calibration.save.unsafe"))
  expect(onUnsafeChange.mock.lastCall).toEqual([true])
  expect((pageButton(/Margin/) as HTMLButtonElement).disabled).toBe(true)
  const leaving = new Event("beforeunload", { cancelable: true })
  window.dispatchEvent(leaving)
  expect(leaving.defaultPrevented).toBe(true)
  await press(t("calibration.save.retry"))
  expect(commands(api).at(-1)).toBe("RETRY_DRAFT_SAVE")
  expect(onUnsafeChange.mock.lastCall).toEqual([false])
})

it("works from the keyboard: undo, redo, delete, deselect, and the pages", async () => {
  const api = open()
  await selectTitle()
  const strike = async (key: string, options: object = {}) => {
    fireEvent.keyDown(document.body, { key, ...options })
    await wait(0)
    await wait(0)
  }
  await strike("Delete")
  await see(t("calibration.selectElement"))
  await strike("z", { ctrlKey: true })
  await strike("Z", { metaKey: true, shiftKey: true })
  expect(commands(api)).toEqual([{ kind: "DELETE" }, "UNDO_DRAFT", "REDO_DRAFT"])
  await strike("ArrowDown")
  expect(commands(api).slice(3)).toEqual(["CHECKPOINT_DRAFT", "SET_FOCUS"])
  fireEvent.keyDown(screen.getByLabelText(t("calibration.ai.instruction")), { key: "ArrowDown" })
  await wait(0)
  expect(commands(api)).toHaveLength(5)
})

it("refuses sizes that can't be, and leaves the words of a beautified deck alone", async () => {
  const api = open(undefined, true)
  fireEvent.click((await screen.findAllByRole("button", { name: t("calibration.element.shape") }))[0]!)
  await settled()
  const width = screen.getByLabelText<HTMLInputElement>(/W$/)
  const before = width.value
  fireEvent.change(width, { target: { value: "0" } })
  expect([width.value, commands(api)]).toEqual([before, []])
  await selectTitle()
  expect([textField().readOnly, button(t("calibration.delete")).disabled]).toEqual([true, true])
  fireEvent.keyDown(document.body, { key: "Delete" })
  await wait(100)
  expect(commands(api)).toEqual([])
})

it("checks, confirms and exports once, whatever is clicked meanwhile", async () => {
  const api = open()
  await see(t("calibration.export.action"))
  const { promise } = later<never>()
  vi.mocked(api.vanteloWorkspaces.startCalibrationTask).mockReturnValue(promise)
  fireEvent.click(button(t("calibration.export.action")))
  fireEvent.click(button(t("calibration.export.action")))
  await wait(0)
  const asked = vi.mocked(api.vanteloWorkspaces.startCalibrationTask).mock.calls
  expect(asked.map(([{ task }]) => task.type)).toEqual(["RUN_QUALITY_CHECK"])
  await see(t("calibration.task.running"))
})

it("lets people cancel what the agent does, and decide about what it proposes", async () => {
  const running = open("proposalRunning")
  await see(t("calibration.proposal.status.RUNNING"))
  expect(screen.queryByLabelText(t("calibration.ai.instruction"))).toBeNull()
  await press(t("calibration.proposal.cancel"))
  expect(commands(running)).toEqual(["CANCEL_PROPOSAL"])
  const partial = open("proposalPartial")
  await see(t("calibration.proposal.status.PARTIAL"))
  await press(t("calibration.proposal.shrink"))
  const [{ command }] = vi.mocked(partial.vanteloWorkspaces.executeCalibration).mock.lastCall!
  expect(command.type === "SHRINK_PROPOSAL" && command.pageIds.length).toBe(6)
})
