import { containsPath } from "../foundation/instance/containsPath.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { followLinks } from "../foundation/filesystem/followLinks.ts"

/**
 * The place outside the project that an absolute path names, or leads to over a link. Nothing if it ends within: people name
 * a project by the link over which they know it.
 */
export const outsideProject = (
  path: string,
  instance: Pick<InstanceContext, "directory" | "worktree">,
): string | undefined => {
  const place = followLinks(path)
  const project = { directory: followLinks(instance.directory), worktree: followLinks(instance.worktree) }
  if (containsPath(place, project)) return undefined
  return containsPath(path, instance) ? place : path
}
