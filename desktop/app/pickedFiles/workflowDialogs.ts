import type { NativeFillSourceRole } from "@vantelo/contracts/nativeFill"
import type { HostWindow } from "../../host/Host.ts"
import { application } from "../../shell/application.ts"
import { nativeT } from "../../shell/texts/nativeT.ts"

const powerPoint = { name: "PowerPoint", extensions: ["pptx"] }

const ask = async (window: HostWindow, filter: { name?: string; extensions: readonly string[] }, multiple: boolean) =>
  (await application().host.dialogs.openFiles(window, {
    title: nativeT("desktop.dialog.chooseFile"),
    filters: [{ name: nativeT("desktop.dialog.files"), ...filter }],
    multiple,
  })) ?? []

/** The documents that a deck is made from. */
export const pickStandardSources = (window: HostWindow): Promise<readonly string[]> =>
  ask(window, { extensions: ["pdf", "docx", "pptx", "xlsx", "xlsm", "md", "markdown"] }, true)

export const pickNativeFillSources = (window: HostWindow, role: NativeFillSourceRole): Promise<readonly string[]> =>
  role === "native-design-source-deck"
    ? ask(window, { extensions: powerPoint.extensions }, false)
    : ask(window, { extensions: ["pdf", "docx", "md", "markdown", "txt"] }, true)

export const pickBeautifySource = (window: HostWindow): Promise<readonly string[]> => ask(window, powerPoint, false)

/** Where a copy of a deck shall go. */
export const pickExportDestination = (window: HostWindow, defaultFileName: string): Promise<string | undefined> =>
  application().host.dialogs.saveFile(window, {
    title: nativeT("desktop.dialog.saveFile"),
    defaultPath: defaultFileName,
    filters: [powerPoint],
  })
