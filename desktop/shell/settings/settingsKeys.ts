/** The desktop's own settings, and the default store. */
export const SETTINGS_STORE = "tessaret.settings"

export const DEFAULT_SERVER_URL_KEY = "defaultServerUrl"
export const FIRST_LAUNCH_ONBOARDING_COMPLETE_KEY = "firstLaunchOnboardingComplete"
export const OLD_LAYOUT_ELIGIBLE_KEY = "oldLayoutEligible"
export const WSL_SERVERS_KEY = "wslServers"
export const PINCH_ZOOM_ENABLED_KEY = "pinchZoomEnabled"
export const DIAGNOSTIC_EVENTS_ENABLED_KEY = "diagnosticEventsEnabled"
export const WINDOW_IDS_KEY = "windowIds"
/** Whether the settings of the earlier build were taken over. */
export const TAURI_MIGRATED_KEY = "tauriMigrated"
