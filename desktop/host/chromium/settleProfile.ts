import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { isRecord } from "../../files/isRecord.ts"
import { readIfThere } from "../../files/readIfThere.ts"

type Preferences = { readonly [name: string]: unknown }

/** What a browser does for somebody who reads the web, and an application's window must not. */
const wanted = {
  // It would offer to keep the model's key, in a file that anybody can read.
  credentials_enable_service: false,
  credentials_enable_autosignin: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // A picture is saved where its user wants it.
  download: { prompt_for_download: true },
} satisfies Preferences

/**
 * Settles in the browser's profile what no argument can settle. To be called while the browser doesn't run. `place` is the
 * name under which it remembers where the first window was.
 */
export const settleProfile = (profile: string, place?: string): void => {
  const folder = join(profile, "Default")
  const file = join(folder, "Preferences")
  const text = readIfThere(file)
  const present = parse(text ?? "")
  const next = JSON.stringify(merged(merged(present, wanted), place === undefined ? {} : placeToFind(present, place)))
  if (next === text) return
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(file, next, { mode: 0o600 })
}

/** The browser takes each dot of the name for a step down when it writes, and none when it reads. */
const placeToFind = (present: unknown, place: string): Preferences => {
  const steps = ["browser", "app_window_placement", ...place.split(".")]
  const noted = steps.reduce<unknown>((part, step) => (isRecord(part) ? part[step] : undefined), present)
  return isRecord(noted) ? { browser: { app_window_placement: { [place]: noted } } } : {}
}

const merged = (present: unknown, wanted: Preferences): Preferences => {
  const before = isRecord(present) ? present : {}
  const changes = Object.entries(wanted).map(([name, value]) => [
    name,
    isRecord(value) ? merged(before[name], value) : value,
  ])
  return { ...before, ...Object.fromEntries(changes) }
}

/** Of damaged preferences the browser itself would keep nothing either. */
const parse = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
