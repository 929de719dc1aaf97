import { lazy } from "solid-js"

/** Most of the interface, for which the first frame doesn't wait. */
export const VanteloProjectWorkspace = lazy(() => import("./VanteloProjectWorkspace.tsx"), {
  export: "VanteloProjectWorkspace",
})
export const TemplateCenter = lazy(() => import("./templates/TemplateCenter.tsx"), { export: "TemplateCenter" })
export const Settings = lazy(() => import("./settings/Settings.tsx"), { export: "Settings" })

/** Whoever opens one of them finds it there, also when the files of the pages have been replaced meanwhile. */
export const loadLaterScreens = async (): Promise<void> => {
  await Promise.all([VanteloProjectWorkspace, TemplateCenter, Settings].map((screen) => screen.preload()))
}
