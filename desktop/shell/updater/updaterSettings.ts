/** Whether this build looks for updates. If not, the updater stays "disabled", and so do the menu's entries for it. */
export const UPDATER_ENABLED: boolean = false

/** Under this key of its own store, the updater keeps the version of an update that was downloaded. */
export const key = "ready"
