import { relative } from "node:path"
import { InstallationVersion } from "../foundation/environment/InstallationVersion.ts"
import { resolve } from "../foundation/filesystem/paths.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../foundation/identifier/WorkspaceID.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import type { SessionInfo } from "./record/SessionInfo.ts"
import type { CreateInput } from "./sessionInputs.ts"
import { EmptyTokens } from "./SessionRow.ts"
import { defaultTitleAt } from "./sessionTitle.ts"
import * as Slug from "../foundation/identifier/Slug.ts"

/** Where a session of the directory works. */
export const placeIn = ({ directory, worktree }: InstanceContext) => ({
  directory,
  path: relative(resolve(worktree), directory).replaceAll("\\", "/"),
})

/** A session of the directory, and of the current workspace unless the input names another. */
export const newSession = (
  instance: InstanceContext,
  currentWorkspace: string | undefined,
  input: CreateInput,
): SessionInfo => {
  const { parentID, agent, model, metadata, permission, workspaceID = currentWorkspace } = input
  const now = Date.now()
  return {
    id: SessionID.descending(),
    slug: Slug.create(),
    version: InstallationVersion,
    projectID: ProjectID.make(instance.project.id),
    ...placeIn(instance),
    ...(workspaceID !== undefined && { workspaceID: WorkspaceID.make(workspaceID) }),
    ...(parentID !== undefined && { parentID }),
    title: input.title ?? defaultTitleAt(now, parentID !== undefined),
    ...(agent !== undefined && { agent }),
    ...(model && { model }),
    ...(metadata && { metadata }),
    ...(permission && { permission: [...permission] }),
    cost: 0,
    tokens: EmptyTokens,
    time: { created: now, updated: now },
  }
}
