// Runs before the scripts of every page, in a world of its own, and gives the page its only way to the application.
const request =
  (channel) =>
  (...values) =>
    host.invoke(channel, ...values)
const message =
  (channel) =>
  (...values) =>
    host.send(channel, ...values)
const event = (channel) => (listener) => host.on(channel, listener)

host.publish("api", {
  getWindowID: request("get-window-id"),
  openExternal: message("open-external"),
  openLocalFile: message("open-local-file"),
  onWindowFullscreenChanged: event("window-fullscreen-changed"),
  getZoomFactor: request("get-zoom-factor"),
  setZoomFactor: request("set-zoom-factor"),
  getPinchZoomEnabled: request("get-pinch-zoom-enabled"),
  setPinchZoomEnabled: request("set-pinch-zoom-enabled"),
  onPinchZoomEnabledChanged: event("pinch-zoom-enabled-changed"),
  onZoomFactorChanged: event("zoom-factor-changed"),
  setBackgroundColor: request("set-background-color"),
})
