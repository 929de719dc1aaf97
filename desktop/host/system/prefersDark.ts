import { execFileSync } from "node:child_process"

interface Preference {
  readonly command: readonly [string, ...string[]]
  readonly dark: RegExp
}

const preferences: Partial<Record<NodeJS.Platform, Preference>> = {
  // Fails when the preference is light, because the key is missing then.
  darwin: { command: ["defaults", "read", "-g", "AppleInterfaceStyle"], dark: /dark/i },
  linux: { command: ["gsettings", "get", "org.gnome.desktop.interface", "color-scheme"], dark: /prefer-dark/ },
  win32: {
    command: [
      "reg.exe",
      "query",
      "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize",
      "/v",
      "AppsUseLightTheme",
    ],
    dark: /0x0\b/,
  },
}

/** Whether the system prefers dark colours, as it is now. A system that can't tell prefers light ones. */
export const prefersDark = (): boolean => {
  const preference = preferences[process.platform]
  if (!preference) return false
  const [program, ...values] = preference.command
  try {
    const output = execFileSync(program, values, { encoding: "utf8", stdio: "pipe", timeout: 1_000, windowsHide: true })
    return preference.dark.test(output)
  } catch {
    return false
  }
}
