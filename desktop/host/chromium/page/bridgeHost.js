/**
 * Runs in the bridge's world at the start of every page: makes the `host` that the application's bridge script uses.
 * Whoever writes pages may inspect them with the browser's own tools.
 */
export const makeBridgeHost = (parcels, mayInspect) => {
  const line = openLine(globalThis.postToHost, parcels)
  const { leave } = keepWindowManners(line.signal, mayInspect)
  if (!mayInspect) offerEditMenu(line.signal)
  const { publish } = linkWorlds("bridge")
  publish("open", (url) => (leave(url), null))

  // The host looks into this from outside.
  const doors = { receive: line.receive, file: undefined, path: undefined }
  Object.defineProperty(globalThis, "hostDoors", { value: doors })

  // Only the host can tell a file's path, and only while the script stands still. So it runs in circles until then.
  const pathForFile = (file) => {
    Object.assign(doors, { file, path: undefined })
    line.signal({ wantsPath: true })
    const giveUp = performance.now() + 2_000
    while (doors.path === undefined && performance.now() < giveUp);
    doors.file = undefined
    return doors.path ?? ""
  }

  return Object.freeze({ invoke: line.invoke, send: line.send, on: line.on, publish, pathForFile })
}
