import { getStore } from "./getStore.ts"
import { DEFAULT_SERVER_URL_KEY } from "./settingsKeys.ts"

/** The server that the user prefers over the application's own, or null. */
export const getDefaultServerUrl = (): string | null => {
  const stored = getStore().get(DEFAULT_SERVER_URL_KEY)
  return typeof stored === "string" ? stored : null
}

export const setDefaultServerUrl = (url: string | null | undefined): void => {
  if (url) getStore().set(DEFAULT_SERVER_URL_KEY, url)
  else getStore().delete(DEFAULT_SERVER_URL_KEY)
}
