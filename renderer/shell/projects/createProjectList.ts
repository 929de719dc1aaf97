import { createEffect, createMemo, createSignal, untrack } from "solid-js"
import type { VanteloProjectContext, VanteloProjectSummary } from "@vantelo/contracts/projectChannels"
import type { VanteloProjects } from "../../bridge/VanteloBridge.ts"
import { dataOf } from "../../pages/shared/answers.ts"
import { createActions } from "../../pages/shared/createActions.ts"
import { createLoader } from "../../pages/shared/createLoader.ts"
import { createTimer } from "../../pages/shared/createTimer.ts"
import { resolveVanteloProjectListState, type ProjectListAnswer, type ProjectScope } from "./projectList.ts"

export type ProjectAction = "open" | "remove" | "delete"

interface ProjectListOptions {
  readonly projects: VanteloProjects
  readonly initialScope: ProjectScope
  readonly revision?: number
  readonly onOpen: (context: VanteloProjectContext) => void
}

/** People wait here for decks that are being made, and other windows change projects too. */
const REFRESH_MS = 3000

const failure = { schemaVersion: 1, ok: false, error: { code: "PROJECT_QUERY_FAILED" } } as const

const isEmpty = (answer: ProjectListAnswer) => answer.ok && answer.data.projects.length === 0

/** The projects of a scope, and the one thing at a time that can be done with one of them. */
export const createProjectList = (props: ProjectListOptions) => {
  const [scope, setScope] = createSignal(untrack(() => props.initialScope))
  const [deleting, setDeleting] = createSignal<VanteloProjectSummary>()
  const [error, setError] = createSignal<ProjectAction>()
  const [feedback, setFeedback] = createSignal<"removed" | "deleted">()
  const [subject, setSubject] = createSignal<string>()
  const { running, createAction } = createActions<ProjectAction>()

  /** Whether the user has no project at all, which an empty list of recent ones doesn't tell. */
  const [isFirst, setFirst] = createSignal(false)
  const load = async (asked: ProjectScope): Promise<ProjectListAnswer> => {
    const all = () => props.projects.list().catch(() => failure)
    if (asked === "all") return all()
    const recent = await props.projects.listRecentProjects().catch(() => failure)
    if (isEmpty(recent)) setFirst(isEmpty(await all()))
    return recent
  }
  const list = createLoader(load, scope)
  createEffect(
    () => props.revision,
    () => void list.reload(),
    { defer: true },
  )
  const state = createMemo(() => {
    const answer = list.value()
    // After a failure there is no list to keep on screen while the next try runs.
    return resolveVanteloProjectListState(answer?.ok === false && list.loading() ? undefined : answer)
  })

  createTimer(REFRESH_MS, () => void list.refresh())

  /** An action on one project, which tells whether it succeeded. */
  const createProjectAction = (action: ProjectAction, succeeds: (projectId: string) => Promise<boolean>) =>
    createAction(action, async (projectId: string) => {
      setSubject(projectId)
      setError(undefined)
      setFeedback(undefined)
      if (!(await succeeds(projectId))) setError(action)
    })

  const open = createProjectAction("open", async (projectId) => {
    const context = await dataOf(props.projects.open(projectId))
    if (context) props.onOpen(context)
    return context !== undefined
  })

  const remove = createProjectAction("remove", async (projectId) => {
    if (!(await dataOf(props.projects.removeRecentProject(projectId)))) return false
    await list.reload()
    setFeedback("removed")
    return true
  })

  const confirmDelete = createProjectAction("delete", async (projectId) => {
    if (!(await dataOf(props.projects.deleteProject(projectId)))) return false
    setDeleting(undefined)
    await list.reload()
    setFeedback("deleted")
    return true
  })

  return {
    scope,
    isFirst,
    setScope,
    state,
    reload: list.reload,
    /** The project whose deletion waits for an answer. */
    deleting,
    setDeleting,
    error,
    feedback,
    running,
    isUnderWay: (action: ProjectAction, projectId: string) => running() === action && subject() === projectId,
    open,
    remove,
    confirmDelete,
  }
}

export type ProjectList = ReturnType<typeof createProjectList>
