import { containsPath } from "../foundation/instance/containsPath.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { followLinks } from "../foundation/filesystem/followLinks.ts"

/** The place outside the project that an absolute path names, or leads to over a link. Nothing if it stays within. */
export const outsideProject = (path: string, instance: InstanceContext): string | undefined => {
  if (!containsPath(path, instance)) return path
  const place = followLinks(path)
  const project = { directory: followLinks(instance.directory), worktree: followLinks(instance.worktree) }
  return containsPath(place, project) ? undefined : place
}
