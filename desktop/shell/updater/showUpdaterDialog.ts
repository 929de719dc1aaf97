import { application } from "../application.ts"
import { nativeT } from "../texts/nativeT.ts"
import type { UpdaterController } from "./createUpdaterController.ts"

const ok = "OK"

/** Looks for updates because the user wants to know, and tells what came of it. */
export const showUpdaterDialog = async (updater: UpdaterController): Promise<void> => {
  const { dialogs } = application().host
  const state = await updater.check()
  if (state.status === "ready") return offerUpdate(updater, state.version)
  if (state.status !== "error" && state.status !== "up-to-date") return
  const [type, outcome] =
    state.status === "error" ? (["error", "checkFailed"] as const) : (["info", "upToDate"] as const)
  await dialogs.message(undefined, {
    type,
    title: nativeT(`desktop.updater.dialog.${outcome}.title`),
    message: nativeT(`desktop.updater.dialog.${outcome}.message`),
    buttons: [ok],
  })
}

let open: Promise<void> | undefined

/** Installs a downloaded version, if the user wants it now. Nobody is asked twice at the same time. */
export const offerUpdate = (updater: UpdaterController, version: string): Promise<void> => {
  open ??= ask(updater, version).finally(() => (open = undefined))
  return open
}

const ask = async (updater: UpdaterController, version: string) => {
  const pressed = await application().host.dialogs.message(undefined, {
    type: "info",
    title: nativeT("desktop.updater.dialog.ready.title"),
    message: nativeT("desktop.updater.dialog.ready.message", { version }),
    buttons: [nativeT("desktop.updater.dialog.restart"), nativeT("desktop.updater.dialog.later")],
    defaultId: 0,
    cancelId: 1,
  })
  if (pressed === 0) await updater.install()
}
