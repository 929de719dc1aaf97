/*
 * Connects the desktop's channels to the functions behind them, from the engine's lifecycle and
 * settings to files, updates and the menu. `registerIpcHandlers` takes the services apart and
 * gives each group only what it needs. A handler receives the window that asks and then the page's
 * values. The groups keep no state of their own: it stays in the services and the stores.
 */
import type { ServerReadyData } from "@vantelo/contracts/sidecarConnection"
import { checkAppExists, resolveAppPath } from "../../shell/applications/externalApplications.ts"
import { isOldLayoutEligible } from "../../shell/firstLaunch/oldLayout.ts"
import { finishFirstLaunchOnboarding, isFirstLaunchOnboardingPending } from "../../shell/firstLaunch/onboarding.ts"
import { write } from "../../shell/logs/runLog.ts"
import { createMenu, type MenuDependencies } from "../../shell/menu/createMenu.ts"
import { runDesktopMenuAction } from "../../shell/menu/runDesktopMenuAction.ts"
import { getDefaultServerUrl, setDefaultServerUrl } from "../../shell/settings/defaultServerUrl.ts"
import { getStore, removeStoreFileIfEmpty } from "../../shell/settings/getStore.ts"
import { DIAGNOSTIC_EVENTS_ENABLED_KEY } from "../../shell/settings/settingsKeys.ts"
import { parseDesktopNativeBundle } from "../../shell/texts/DesktopNativeBundle.ts"
import { setNativeTranslations } from "../../shell/texts/nativeT.ts"
import type { UpdaterController } from "../../shell/updater/createUpdaterController.ts"
import { relaunchApplication, sensitiveValues } from "../../shell/windows/recoveryHandlers.ts"
import { registerWindowChannels } from "../../shell/windows/registerWindowChannels.ts"
import { handle, listen } from "../../shell/windows/trustedChannels.ts"
import { consumeInitialDeepLinks } from "../deepLinks.ts"
import type { DesktopDraftStore } from "../drafts/createDesktopDraftStore.ts"
import { menuDependencies } from "../menuDependencies.ts"
import type { PickedFileAuthorizations } from "../pickedFiles/createPickedFileAuthorizations.ts"
import { pickDestination, pickFiles, pickFolders, type PickerOptions } from "../pickedFiles/pickFiles.ts"
import { isTelemetryEnabled, telemetry } from "../telemetry.ts"
import { openPath, readClipboardImage, revealPath } from "./openings.ts"
import { registerSubscription } from "./registerSubscription.ts"

/**
 * What has to exist before the channels are registered. Of the engine only `stop` and `connection`
 * are needed, so any object with these two fits.
 */
export interface DesktopServices {
  readonly engine: {
    readonly stop: () => Promise<void>
    readonly connection: () => Promise<ServerReadyData>
  }
  readonly drafts: DesktopDraftStore
  readonly pickedFiles: PickedFileAuthorizations
  readonly updater: UpdaterController
}

/**
 * What pages may ask of the desktop around the product. `bridge/createBridge.ts` has the other end of each channel. A
 * value that a page leaves out arrives as null.
 */
export const registerIpcHandlers = ({ engine, drafts, pickedFiles, updater }: DesktopServices): void => {
  registerWindowChannels()
  registerLifecycle(engine)
  registerSettings()
  registerDrafts(drafts)
  registerFiles(pickedFiles)
  registerDiagnostics()
  registerUpdater(updater)
  registerMenu(menuDependencies(updater))
}

const registerLifecycle = (engine: DesktopServices["engine"]) => {
  handle("kill-sidecar", () => engine.stop())
  // A page may ask before the server is up, and its request then waits for the connection. A log
  // with the first line but not the second shows a launch that got no further.
  handle("await-initialization", async () => {
    write("main", "awaiting server ready")
    const connection = await engine.connection()
    // Only the `url` goes into the log, while the page gets the whole connection.
    write("main", "server ready", { url: connection.url })
    return connection
  })
  listen("relaunch", relaunchApplication)
  handle("consume-initial-deep-links", consumeInitialDeepLinks)
  handle("is-first-launch-onboarding-pending", isFirstLaunchOnboardingPending)
  // Only a real `true` counts as the wish for a project; null, which stands for a value left out,
  // counts as false.
  handle("finish-first-launch-onboarding", (_window, wantsProject) =>
    finishFirstLaunchOnboarding(wantsProject === true),
  )
  handle("is-old-layout-eligible", isOldLayoutEligible)
  // The system alone decides by what windows are drawn.
  handle("get-display-backend", () => null)
  handle("set-display-backend", () => {})
}

const registerSettings = () => {
  handle("get-default-server-url", getDefaultServerUrl)
  handle("set-default-server-url", (_window, url) => setDefaultServerUrl(url))
  handle("store-get", (_window, store, key) => storedText(store, key))
  handle("store-set", (_window, store, key, value) => getStore(store).set(key, value))
  // Deleting the last key can leave an empty store behind, so its file is looked at afterwards, as
  // it is after a clear.
  handle("store-delete", (_window, store, key) => {
    getStore(store).delete(key)
    tidy(store)
  })
  handle("store-clear", (_window, store) => {
    getStore(store).clear()
    tidy(store)
  })
  handle("store-keys", (_window, store) => getStore(store).keys())
  handle("store-length", (_window, store) => getStore(store).keys().length)
}

/** Whatever can't be read counts as missing. */
const storedText = (store: string, key: string): string | null => {
  try {
    const value = getStore(store).get(key) ?? null
    // Texts come back as they are and other values as JSON: a stored `5` arrives as the text `5`,
    // a missing key as null.
    return value === null || typeof value === "string" ? value : JSON.stringify(value)
  } catch {
    return null
  }
}

/**
 * Nobody waits for this. A failure becomes a warning in the log and doesn't reach the page, whose
 * delete or clear is already done.
 */
const tidy = (store: string) =>
  void removeStoreFileIfEmpty(store).catch((error: unknown) =>
    write("main", "failed to remove an empty store", { store, error }, "warn"),
  )

const registerDrafts = (drafts: DesktopDraftStore) => {
  handle("draft-get", (_window, key) => drafts.get(key) ?? null)
  // Both values are checked before `set` is called, so a refused draft leaves the stored ones as
  // they were.
  handle("draft-set", (_window, key, text) => drafts.set(requireText(key), requireText(text)))
  // Undefined is how the store is told to drop a draft. `draft-set` can't do this by accident,
  // because `requireText` refuses undefined and null.
  handle("draft-delete", (_window, key) => drafts.set(requireText(key), undefined))
  handle("draft-blob-put", (_window, bytes) => drafts.putBlob(bytes))
  handle("draft-blob-get", (_window, id) => drafts.getBlob(id) ?? null)
}

/** One draft that is no text would keep all others from the disk. */
const requireText = (value: unknown): string => {
  if (typeof value !== "string") throw new Error("Drafts and their keys are texts")
  return value
}

const registerFiles = (picked: PickedFileAuthorizations) => {
  // `??` is needed here and in the next two handlers: a default for the parameter would replace
  // undefined only, and options that are left out arrive as null.
  handle("open-directory-picker", (window, options?: PickerOptions) => pickFolders(window, options ?? {}))
  // This picker alone is given the authorizations, which `read-picked-file` and
  // `release-picked-files` consult later.
  handle("open-file-picker", (window, options?: PickerOptions) => pickFiles(window, options ?? {}, picked))
  handle("save-file-picker", (window, options?: PickerOptions) => pickDestination(window, options ?? {}))
  // The id comes from the window that asks and not from a value that the page sends, so a token is
  // looked up together with its window.
  handle("read-picked-file", ({ id }, token, path) => picked.read(id, token, path))
  handle("release-picked-files", ({ id }, token) => picked.release(id, token))
  // A `program` that is left out arrives as null, and `openPath` then leaves the choice of program
  // to the host.
  handle("open-path", (_window, path, program) => openPath(path, program))
  handle("reveal-path", (_window, path) => revealPath(path))
  handle("read-clipboard-image", readClipboardImage)
  handle("check-app-exists", (_window, name) => checkAppExists(name))
  handle("resolve-app-path", (_window, name) => resolveAppPath(name))
}

const registerDiagnostics = () => {
  handle("export-debug-logs", exportLogs)
  handle("diagnostic-events-get-enabled", isTelemetryEnabled)
  handle("diagnostic-events-set-enabled", (_window, enabled) => {
    // The value is stored as it comes, so without this check the text `false` would be kept as a
    // text, and null as null.
    if (typeof enabled !== "boolean") throw new Error("diagnostic-events-set-enabled requires a boolean")
    getStore().set(DIAGNOSTIC_EVENTS_ENABLED_KEY, enabled)
  })
  handle("record-fatal-renderer-error", (_window, error) => write("renderer", "fatal renderer error", error, "error"))
}

/**
 * Records how an export ended and how long it took, then passes on its path or its failure. The
 * time includes loading the exporter and collecting the sensitive values.
 */
const exportLogs = async (): Promise<string> => {
  const start = performance.now()
  const record = (result: "success" | "failure") =>
    telemetry.record({ operation: "diagnostics.export", result, durationMs: Math.round(performance.now() - start) })
  try {
    // Loaded at the first export, so registering the channels doesn't load it.
    const { exportDebugLogs } = await import("../../shell/logs/export/exportDebugLogs.ts")
    const path = await exportDebugLogs(await sensitiveValues())
    record("success")
    return path
  } catch (error) {
    record("failure")
    // Thrown again after it is recorded, so the caller learns of the failure too.
    throw error
  }
}

const registerUpdater = (updater: UpdaterController) => {
  // `createUpdaterApi` listens to `updater-state` at the other end, so a change of the name has to
  // be made in both places.
  registerSubscription("updater", "updater-state", updater.subscribe)
  // The methods are handed over without their object, so the controller's functions can't rely on
  // `this`.
  handle("updater-check", updater.check)
  handle("updater-install", updater.install)
}

/**
 * The menu is built at once with the texts there are, and built again whenever
 * `setNativeTranslations` says that a new bundle calls for it.
 */
const registerMenu = (menu: MenuDependencies) => {
  createMenu(menu)
  // Any value becomes text, so an action that is left out arrives as `null` in letters.
  handle("run-desktop-menu-action", (window, action) => runDesktopMenuAction(window, String(action), menu))
  handle("set-native-translations", (_window, texts) => {
    const bundle = parseDesktopNativeBundle(texts)
    // Throws before anything is set, so an unfit bundle leaves the present texts and menu in
    // place.
    if (!bundle) throw new Error("Invalid native translation bundle")
    if (setNativeTranslations(bundle)) createMenu(menu)
  })
}
