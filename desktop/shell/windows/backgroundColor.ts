import { application } from "../application.ts"
import { qz2Background } from "../theme/qz2Theme.ts"

let chosen: string | undefined

/** The system's preference. */
export const tone = (): "light" | "dark" => (application().host.desktop.prefersDark() ? "dark" : "light")

export const defaultBackgroundColor = (): string => qz2Background[tone()]

/** What a new window shows before its first page: the colour that the pages chose last, or the default. */
export const windowBackgroundColor = (): string => chosen ?? defaultBackgroundColor()

/** Gives all windows this colour, those that are opened later too. */
export const setBackgroundColor = (color: string): void => {
  chosen = color
  for (const window of application().host.windows.all()) window.setBackgroundColor(color)
}
