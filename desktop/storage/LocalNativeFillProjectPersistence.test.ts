import { expect, it } from "vitest"
import { LocalNativeFillProjectPersistence } from "./LocalNativeFillProjectPersistence.ts"
import { nextState, statusEvent, temporaryStorage } from "./testing/temporaryStorage.ts"

it("a transition moves the project by one revision and is named by its event", async () => {
  using storage = temporaryStorage()
  const store = new LocalNativeFillProjectPersistence(storage.database)
  const previousProject = await storage.addProject({ workflowType: "fill-native-pptx" })
  const project = nextState(previousProject, { status: "ANALYZING_TEMPLATE" })
  const event = statusEvent(project)
  const changedIdentity = "Native fill transition changed Project identity"
  const inconsistent = "Native fill transition Event is inconsistent"
  const wrong = [
    [changedIdentity, { project: { ...project, statusRevision: 0 } }],
    [changedIdentity, { project: { ...project, statusRevision: 2 } }],
    [inconsistent, { event: { ...event, stage: previousProject.status } }],
    [inconsistent, { event: { ...event, eventType: "project.renamed" } }],
    [inconsistent, { event: { ...event, projectId: "another" } }],
  ] as const
  for (const [failure, fields] of wrong) {
    await expect(store.saveTransition({ previousProject, project, event, ...fields })).rejects.toThrow(failure)
  }
  await store.saveTransition({ previousProject, project, event: { ...event, sessionId: "ses_before" } })
  expect(await store.loadProject(project.id)).toEqual(project)
})
