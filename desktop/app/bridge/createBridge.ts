/*
 * Builds the one object through which a page reaches the main process, out of the few functions of
 * a `BridgeHost`. Product calls go through an `Ask`, which checks request and answer by the
 * schemas of their channel. Desktop calls go straight to `invoke` or `send` under a fixed channel
 * name, with nothing checked on this side. Events come the other way through `on`, and whoever
 * subscribes to a desktop event gets back a function that ends it.
 */
import type { BridgeHost } from "../../host/Host.ts"
import { createAsk, type Ask } from "./Ask.ts"
import { createUpdaterApi } from "./createUpdaterApi.ts"
import { createWslServersApi } from "./createWslServersApi.ts"
import { createVanteloAgentThinkingApi, createVanteloSidecarConnectionApi } from "./eventApis.ts"
import {
  createVanteloModelSettingsApi,
  createVanteloProjectApi,
  createVanteloTemplateCatalogApi,
  createVanteloWorkspaceApi,
} from "./productApis.ts"

/** Values go to the main process and back as they are: there they are checked. */
const createDesktopApi = (host: BridgeHost) => {
  // Fixes the channel and passes on the values of the page in their order, so a call with two
  // values becomes `invoke(channel, first, second)`. As values and answers are typed `any`, the
  // compiler notices neither a misspelt channel nor a wrong argument. A failure of `invoke`
  // reaches the page as a rejected promise.
  const request =
    (channel: string) =>
    (...values: readonly any[]): Promise<any> =>
      host.invoke(channel, ...values)
  // For what needs no answer: the page gets nothing back and can't tell from the call whether it
  // was carried out.
  const message =
    (channel: string) =>
    (...values: readonly any[]): void =>
      host.send(channel, ...values)
  // The wrapper passes on the first value only, whatever else the host sends along. Since each
  // subscription has a wrapper of its own, the same listener can subscribe twice, and each
  // returned function ends just its own subscription.
  const event =
    (channel: string) =>
    (listener: (payload: any) => void): (() => void) =>
      host.on(channel, (payload) => listener(payload))

  // `getPathForFile` is the host's own function, handed over without its host, so it must not
  // depend on `this`. It also answers directly, whereas the members made by `request` return a
  // promise.
  return {
    vanteloDiagnostics: {
      getEventsEnabled: request("diagnostic-events-get-enabled"),
      setEventsEnabled: request("diagnostic-events-set-enabled"),
    },
    killSidecar: request("kill-sidecar"),
    awaitInitialization: request("await-initialization"),
    consumeInitialDeepLinks: request("consume-initial-deep-links"),
    getDefaultServerUrl: request("get-default-server-url"),
    setDefaultServerUrl: request("set-default-server-url"),
    isFirstLaunchOnboardingPending: request("is-first-launch-onboarding-pending"),
    finishFirstLaunchOnboarding: request("finish-first-launch-onboarding"),
    isOldLayoutEligible: request("is-old-layout-eligible"),
    getDisplayBackend: request("get-display-backend"),
    setDisplayBackend: request("set-display-backend"),
    checkAppExists: request("check-app-exists"),
    resolveAppPath: request("resolve-app-path"),
    storeGet: request("store-get"),
    storeSet: request("store-set"),
    storeDelete: request("store-delete"),
    storeClear: request("store-clear"),
    storeKeys: request("store-keys"),
    storeLength: request("store-length"),
    draftGet: request("draft-get"),
    draftSet: request("draft-set"),
    draftDelete: request("draft-delete"),
    draftBlobPut: request("draft-blob-put"),
    draftBlobGet: request("draft-blob-get"),
    getWindowID: request("get-window-id"),
    onMenuCommand: event("menu-command"),
    runDesktopMenuAction: request("run-desktop-menu-action"),
    onDeepLink: event("deep-link"),
    openDirectoryPicker: request("open-directory-picker"),
    openFilePicker: request("open-file-picker"),
    readPickedFile: request("read-picked-file"),
    releasePickedFiles: request("release-picked-files"),
    getPathForFile: host.pathForFile,
    saveFilePicker: request("save-file-picker"),
    openExternal: message("open-external"),
    openLocalFile: message("open-local-file"),
    openPath: request("open-path"),
    revealPath: request("reveal-path"),
    readClipboardImage: request("read-clipboard-image"),
    getWindowFocused: request("get-window-focused"),
    getWindowFullscreen: request("get-window-fullscreen"),
    onWindowFullscreenChanged: event("window-fullscreen-changed"),
    setWindowFocus: request("set-window-focus"),
    showWindow: request("show-window"),
    relaunch: message("relaunch"),
    getZoomFactor: request("get-zoom-factor"),
    setZoomFactor: request("set-zoom-factor"),
    getPinchZoomEnabled: request("get-pinch-zoom-enabled"),
    setPinchZoomEnabled: request("set-pinch-zoom-enabled"),
    onPinchZoomEnabledChanged: event("pinch-zoom-enabled-changed"),
    onZoomFactorChanged: event("zoom-factor-changed"),
    setBackgroundColor: request("set-background-color"),
    exportDebugLogs: request("export-debug-logs"),
    setForceFocus: request("set-force-focus"),
    recordFatalRendererError: request("record-fatal-renderer-error"),
    setNativeTranslations: request("set-native-translations"),
  }
}

/** The object `api` of every page. */
export const createBridge = (host: BridgeHost) => {
  // `invoke` is passed on without its host as well, and has to work that way. A request that
  // breaks its schema makes `ask` throw, which the async wrapper below turns into a rejection:
  // opening the project " " rejects, while pausing the template draft "a/b" throws.
  const ask = createAsk(host.invoke)
  // Most pages await an answer, and expect what they did wrong there too.
  const askLater: Ask = async (channel, fields) => ask(channel, fields)
  // The desktop members are spread last, so one that shared a name with a member above would
  // silently replace it.
  return {
    vanteloProjects: createVanteloProjectApi(askLater),
    vanteloWorkspaces: createVanteloWorkspaceApi(askLater),
    vanteloModelSettings: createVanteloModelSettingsApi(askLater),
    vanteloTemplates: createVanteloTemplateCatalogApi(ask),
    vanteloAgentThinking: createVanteloAgentThinkingApi(host),
    sidecarConnection: createVanteloSidecarConnectionApi(host),
    updater: createUpdaterApi(host),
    wslServers: createWslServersApi(host),
    ...createDesktopApi(host),
  }
}
