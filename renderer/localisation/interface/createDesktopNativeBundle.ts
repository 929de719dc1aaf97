import { DESKTOP_NATIVE_KEYS, type DesktopNativeKey } from "@vantelo/contracts/desktopNativeTexts"
import type { DesktopNativeBundle } from "../../bridge/VanteloBridge.ts"
import type { InterfaceLocale } from "./locales.ts"

/** The texts for what the main process draws itself. It fills their placeholders. */
export const createDesktopNativeBundle = (
  locale: InterfaceLocale,
  translate: (key: DesktopNativeKey) => string,
): DesktopNativeBundle => ({
  locale,
  messages: Object.fromEntries(
    DESKTOP_NATIVE_KEYS.map((key) => [key, translate(key)]),
  ) as DesktopNativeBundle["messages"],
})
