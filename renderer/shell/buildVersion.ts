declare global {
  interface ImportMetaEnv {
    readonly VANTELO_VERSION?: string
    readonly VANTELO_WEBSITE?: string
    readonly VANTELO_CONTACT?: string
  }
}

/** The version that these pages were built for. */
export const buildVersion = import.meta.env.VANTELO_VERSION
