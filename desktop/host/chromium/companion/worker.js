// The host calls the windows and tabs interfaces from outside; this script only passes on what happens by itself.
const report = (event) => globalThis.reportToHost?.(JSON.stringify(event))

chrome.windows.onBoundsChanged.addListener((frame) => report({ type: "bounds", frame }))
chrome.windows.onFocusChanged.addListener((frameId) => report({ type: "focus", frameId }))
chrome.tabs.onZoomChange.addListener(async ({ tabId, newZoomFactor }) => {
  const { windowId } = await chrome.tabs.get(tabId)
  report({ type: "zoom", frameId: windowId, factor: newZoomFactor })
})
