import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { installWebviewZoom } from "./webviewZoom.ts"

const services = () => {
  const listeners: { zoom?: (factor: number) => void; pinch?: (enabled: boolean) => void } = {}
  return {
    listeners,
    getZoomFactor: vi.fn(async () => 1),
    setZoomFactor: vi.fn<(factor: number) => Promise<void>>(async () => {}),
    getPinchZoomEnabled: async () => false,
    onZoomFactorChanged: (listener: (factor: number) => void) => {
      listeners.zoom = listener
      return () => {}
    },
    onPinchZoomEnabledChanged: (listener: (enabled: boolean) => void) => {
      listeners.pinch = listener
      return () => {}
    },
  }
}

let api: ReturnType<typeof services>
let listening: AbortController

const install = async (zoom = 1) => {
  api = services()
  api.getZoomFactor.mockResolvedValue(zoom)
  installWebviewZoom(api)
  await Promise.resolve()
}
const press = (key: string, held: KeyboardEventInit = { ctrlKey: true }) =>
  window.dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true, ...held }))
const pinch = (deltaY: number, deltaMode = 0) =>
  window.dispatchEvent(new WheelEvent("wheel", { deltaY, deltaMode, ctrlKey: true, cancelable: true }))
const requested = () => api.setZoomFactor.mock.calls.map(([factor]) => Number(factor.toFixed(3)))

beforeEach(() => {
  vi.useFakeTimers()
  listening = new AbortController()
  const listen = window.addEventListener.bind(window)
  vi.spyOn(window, "addEventListener").mockImplementation((type: string, listener: any, options?: any) =>
    listen(type, listener, { ...options, signal: listening.signal }),
  )
})
afterEach(() => {
  listening.abort()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it("adds up quick steps, stays within its limits and leaves other keys alone", async () => {
  await install()
  for (const key of ["=", "+", "=", "-", "0"]) expect(press(key)).toBe(false)
  expect(requested()).toEqual([1.2, 1.4, 1.6, 1.4, 1])
  expect([press("a"), press("-", { metaKey: true })]).toEqual([true, true])

  api.listeners.zoom!(12)
  press("=")
  expect(requested().at(-1)).toBe(10)
})

it("counts from the factor that the window has after a reload", async () => {
  await install(2)
  press("=")
  expect(requested()).toEqual([2.2])
})

it("goes back to the last confirmed factor when a request fails, unless there is a newer one", async () => {
  await install()
  api.setZoomFactor.mockRejectedValueOnce(new Error("no window"))
  press("=")
  await vi.advanceTimersByTimeAsync(0)
  press("=")
  expect(requested()).toEqual([1.2, 1.2])
})

it("zooms by pinch only where that is switched on, once the gesture is clear", async () => {
  await install()
  expect(pinch(100)).toBe(true)
  api.listeners.pinch!(true)
  for (const delta of [5, 5, 5, 5]) expect(pinch(delta)).toBe(false)
  expect(requested()).toEqual([])
  pinch(-20)
  pinch(-10)
  expect(requested()).toEqual([1.2, 1.3])

  await vi.advanceTimersByTimeAsync(160)
  pinch(2, WheelEvent.DOM_DELTA_LINE)
  expect(requested()).toHaveLength(2)
})
