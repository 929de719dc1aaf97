import { flush } from "solid-js"

export type SettingsSectionName = "general" | "model" | "runtime" | "about"

export const sectionId = (name: SettingsSectionName) => `settings-${name}`

/** Brings a section into view. The next Tab goes to its first control. */
export const showSettingsSection = (name: SettingsSectionName): void => {
  const section = document.getElementById(sectionId(name))
  section?.scrollIntoView()
  section?.focus({ preventScroll: true })
}

/** Leads from a page that can't go on to the section where that can be mended. */
export const openSettingsSection = (name: SettingsSectionName, navigate: () => void): void => {
  navigate()
  flush()
  showSettingsSection(name)
}
