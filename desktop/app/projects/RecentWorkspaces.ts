import { VANTELO_DESKTOP_API_VERSION } from "@vantelo/contracts/envelope"
import {
  VANTELO_RECENT_PROJECT_LIMIT,
  type VanteloRecentWorkspaceState,
  vanteloRecentWorkspaceStateSchema,
} from "@vantelo/contracts/recentWorkspace"
import type { VanteloProjectWorkspaceView } from "@vantelo/contracts/workspaceView"
import { isRecord } from "../../files/isRecord.ts"

/** Where the document lies. What is read there may be anything. */
export interface WorkspaceStateStore {
  readonly read: () => unknown
  readonly write: (state: VanteloRecentWorkspaceState) => void
}

const blank: VanteloRecentWorkspaceState = {
  schemaVersion: VANTELO_DESKTOP_API_VERSION,
  activeProjectId: null,
  workspaces: {},
}

/**
 * Which project is open, which page of each was last, and which ones the user came to last. Every change reads the
 * document, and writes it back whole, without a pause between.
 */
export class RecentWorkspaces {
  readonly #store: WorkspaceStateStore
  readonly #onError: (error: unknown) => void

  /** Whatever is wrong with the document is told to `onError`: no project may be out of reach because of it. */
  constructor(store: WorkspaceStateStore, onError: (error: unknown) => void) {
    this.#store = store
    this.#onError = onError
  }

  read(): VanteloRecentWorkspaceState {
    try {
      const stored = this.#store.read()
      const current = vanteloRecentWorkspaceStateSchema.safeParse(stored)
      if (current.success) return current.data
      const migrated = vanteloRecentWorkspaceStateSchema.safeParse(migrateLegacyWorkspaceState(stored))
      if (migrated.success) this.#write(migrated.data)
      else if (stored !== undefined) this.#onError(current.error)
      return migrated.data ?? blank
    } catch (error) {
      this.#onError(error)
      return blank
    }
  }

  /** The project is open, on this page. */
  enter(projectId: string, workspace: VanteloProjectWorkspaceView): void {
    const { recentProjectIds = [], dismissedRecentProjectIds: dismissed, ...state } = this.read()
    this.#write({
      ...state,
      activeProjectId: projectId,
      workspaces: { ...state.workspaces, [projectId]: workspace },
      recentProjectIds: [projectId, ...without(recentProjectIds, projectId)],
      ...(dismissed && { dismissedRecentProjectIds: without(dismissed, projectId) }),
    })
  }

  /** No project is open. */
  leave(): void {
    this.#write({ ...this.read(), activeProjectId: null })
  }

  /** Keeps the project out of the recent ones until somebody opens it. */
  dismiss(projectId: string): void {
    const state = this.read()
    const dismissed = state.dismissedRecentProjectIds ?? []
    if (dismissed.includes(projectId)) return
    this.#write({ ...state, dismissedRecentProjectIds: [...dismissed, projectId] })
  }

  forget(projectId: string): void {
    const { recentProjectIds: recent, dismissedRecentProjectIds: dismissed, ...state } = this.read()
    const { [projectId]: _view, ...workspaces } = state.workspaces
    this.#write({
      ...state,
      activeProjectId: state.activeProjectId === projectId ? null : state.activeProjectId,
      workspaces,
      ...(recent && { recentProjectIds: without(recent, projectId) }),
      ...(dismissed && { dismissedRecentProjectIds: without(dismissed, projectId) }),
    })
  }

  #write(state: VanteloRecentWorkspaceState): void {
    try {
      this.#store.write(vanteloRecentWorkspaceStateSchema.parse(state))
    } catch (error) {
      this.#onError(error)
    }
  }
}

const without = (ids: readonly string[], id: string) => ids.filter((other) => other !== id)

/** The projects that were open last, then the others in their own order. */
export const recentOf = <Project extends { readonly id: string }>(
  projects: readonly Project[],
  { recentProjectIds = [], dismissedRecentProjectIds = [] }: VanteloRecentWorkspaceState,
): readonly Project[] => {
  const byId = new Map(projects.map((project) => [project.id, project]))
  return [...new Set([...recentProjectIds, ...byId.keys()])]
    .filter((id) => !dismissedRecentProjectIds.includes(id))
    .flatMap((id) => byId.get(id) ?? [])
    .slice(0, VANTELO_RECENT_PROJECT_LIMIT)
}

/** Pages of earlier builds that calibration has taken the place of. */
const formerViews: readonly unknown[] = ["editor", "quality", "exports"]

export const migrateLegacyWorkspaceState = (stored: unknown): unknown => {
  if (!isRecord(stored) || !isRecord(stored["workspaces"])) return stored
  const workspaces = Object.entries(stored["workspaces"]).map(([id, view]) => [
    id,
    formerViews.includes(view) ? "calibration" : view,
  ])
  return { ...stored, workspaces: Object.fromEntries(workspaces) }
}
