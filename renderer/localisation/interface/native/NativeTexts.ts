import type { DesktopNativeKey } from "@vantelo/contracts/desktopNativeTexts"

export type NativeTexts = Readonly<Record<DesktopNativeKey, string>>
