/*
 * Gives pages members that each send one request about projects, workspaces, model settings or
 * templates. Every factory gets `ask`, which takes a channel and its fields, and ties it to the
 * channels of one table. Some members take plain values and build the fields from them; the others
 * take the fields as one object, through `taking`. Nothing is kept between calls, and a member
 * returns whatever `ask` returns.
 */
import type { Channel } from "@vantelo/contracts/channel"
import { VANTELO_MODEL_SETTINGS_IPC as model } from "@vantelo/contracts/modelSettings"
import { VANTELO_PROJECT_IPC as projects } from "@vantelo/contracts/projectChannels"
import { VANTELO_TEMPLATE_IPC as templates } from "@vantelo/contracts/templateChannels"
import { VANTELO_WORKSPACE_IPC as workspaces } from "@vantelo/contracts/workspaceChannels"
import type { VanteloProjectWorkspaceView } from "@vantelo/contracts/workspaceView"
import type { Ask, Fields } from "./Ask.ts"

/** The areas of the product. Each member asks one channel. */

/** For members that take the channel's fields as they are. */
const taking =
  (ask: Ask) =>
  <C extends Channel>(channel: C) =>
  (fields: Fields<C>) =>
    ask(channel, fields)

export const createVanteloProjectApi = (ask: Ask) => {
  // Binding `ask` once lets each use infer its fields from the channel: `given(projects.create)`
  // takes just what `create` declares.
  const given = taking(ask)
  return {
    // A channel without fields of its own still gets an object, never undefined.
    list: () => ask(projects.list, {}),
    listRecentProjects: () => ask(projects.listRecent, {}),
    get: (projectId: string) => ask(projects.get, { projectId }),
    create: given(projects.create),
    open: (projectId: string) => ask(projects.open, { projectId }),
    // Two plain values become one object here, so their order matters to callers but not to the
    // channel.
    setWorkspace: (projectId: string, workspace: VanteloProjectWorkspaceView) =>
      ask(projects.setWorkspace, { projectId, workspace }),
    // This is another channel than `listRecent`, which `listRecentProjects` asks; the two aren't
    // interchangeable.
    recent: () => ask(projects.recent, {}),
    // Asks `removeRecent`, while `deleteProject` asks `delete`. Both send the same single field,
    // so only the channel tells them apart.
    removeRecentProject: (projectId: string) => ask(projects.removeRecent, { projectId }),
    deleteProject: (projectId: string) => ask(projects.delete, { projectId }),
    // The request names no project, unlike `setWorkspace`.
    leaveWorkspace: () => ask(projects.leaveWorkspace, {}),
  }
}

/**
 * Several kinds of work share one table and are told apart by the start of the channel's key:
 * `loadBeautify` asks `beautifyLoad`, and `loadQuickGeneration` asks `quickLoad`. A member's name
 * and its key therefore differ in word order, which matters when searching for either.
 */
export const createVanteloWorkspaceApi = (ask: Ask) => {
  const given = taking(ask)
  return {
    loadBeautify: (projectId: string) => ask(workspaces.beautifyLoad, { projectId }),
    importBeautifySource: given(workspaces.beautifyImport),
    analyzeBeautify: given(workspaces.beautifyAnalyze),
    reviseBeautifyPlan: given(workspaces.beautifyRevise),
    confirmBeautifyPlan: given(workspaces.beautifyConfirm),
    startBeautify: given(workspaces.beautifyStart),
    stopBeautify: given(workspaces.beautifyStop),
    loadNativeFill: (projectId: string) => ask(workspaces.nativeFillLoad, { projectId }),
    // Pictures are asked for on a channel apart from `nativeFillLoad`, with the same id.
    loadNativeFillPictures: (projectId: string) => ask(workspaces.nativeFillPictures, { projectId }),
    importNativeFillSources: given(workspaces.nativeFillImport),
    removeNativeFillSource: given(workspaces.nativeFillRemoveSource),
    startNativeFill: given(workspaces.nativeFillStart),
    reviseNativeFillPlan: given(workspaces.nativeFillRevise),
    confirmNativeFillPlan: given(workspaces.nativeFillConfirm),
    // The page sends the project alone and no destination, whereas `saveExportVersionAs` takes the
    // fields that its channel declares.
    saveNativeFillAs: (projectId: string) => ask(workspaces.nativeFillSaveAs, { projectId }),
    loadCalibration: given(workspaces.calibrationLoad),
    executeCalibration: given(workspaces.calibrationExecute),
    startCalibrationTask: given(workspaces.calibrationStart),
    exportPresentation: given(workspaces.exportPresentation),
    startExportPresentation: given(workspaces.exportStart),
    loadExportTask: given(workspaces.exportTask),
    cancelExportTask: given(workspaces.exportCancel),
    saveExportVersionAs: given(workspaces.exportSaveAs),
    openExportVersion: given(workspaces.exportOpen),
    revealExportVersion: given(workspaces.exportReveal),
    loadStandardWorkflow: (projectId: string) => ask(workspaces.standardLoad, { projectId }),
    analyzeStandardSources: given(workspaces.standardAnalyze),
    removeStandardSource: given(workspaces.standardRemoveSource),
    importStandardSources: given(workspaces.standardImport),
    saveStandardOutline: given(workspaces.standardSaveOutline),
    confirmStandardStage: given(workspaces.standardConfirm),
    regenerateStandardOutline: given(workspaces.standardRegenerateOutline),
    loadQuickGeneration: (projectId: string) => ask(workspaces.quickLoad, { projectId }),
    startQuickGeneration: given(workspaces.quickStart),
    stopQuickGeneration: given(workspaces.quickStop),
    // Takes the bare project id, while `stopBeautify` and `stopQuickGeneration` take an object of
    // fields.
    stopPlanning: (projectId: string) => ask(workspaces.planningStop, { projectId }),
    loadSlidePictures: (projectId: string) => ask(workspaces.slidePictures, { projectId }),
    retryStandardSource: given(workspaces.standardRetrySource),
    // The runtime belongs to no single project, so this request and the self-test below carry no
    // id.
    getRuntimeStatus: () => ask(workspaces.runtimeStatus, {}),
    runRuntimeSelfTest: () => ask(workspaces.runtimeSelfTest, {}),
  }
}

export const createVanteloModelSettingsApi = (ask: Ask) => {
  const given = taking(ask)
  return {
    get: () => ask(model.get, {}),
    save: given(model.save),
    remove: () => ask(model.remove, {}),
    testConnection: given(model.testConnection),
    // The page has to know the `requestId` of the test that it wants to end, since nothing here
    // remembers it.
    cancelConnectionTest: (requestId: string) => ask(model.cancelConnectionTest, { requestId }),
  }
}

/**
 * Drafts and templates are named by different fields, `draftId` and `templateId`. Both are plain
 * strings, so the compiler accepts one where the other belongs; take care which id a member wants.
 */
export const createVanteloTemplateCatalogApi = (ask: Ask) => {
  const given = taking(ask)
  return {
    list: () => ask(templates.list, {}),
    detail: (templateId: string) => ask(templates.detail, { templateId }),
    // Wants the id of a draft, though `detail` just above wants that of a template.
    pictures: (draftId: string) => ask(templates.pictures, { draftId }),
    createDraft: given(templates.createDraft),
    confirmBrief: given(templates.confirmBrief),
    // `pause("a/b")` throws an error that names `draftId` and sends nothing, as the test of the
    // built bridge shows.
    pause: (draftId: string) => ask(templates.pause, { draftId }),
    resume: (draftId: string) => ask(templates.resume, { draftId }),
    publish: given(templates.publish),
    edit: given(templates.edit),
    update: given(templates.update),
    repair: given(templates.repair),
    // Ends a draft by its own id; `deleteTemplate` is a separate channel with a separate id.
    deleteDraft: (draftId: string) => ask(templates.deleteDraft, { draftId }),
    deleteTemplate: (templateId: string) => ask(templates.deleteTemplate, { templateId }),
  }
}
