/** The services that every location has, each after those that it needs to be there. A service joins with its node. */
import * as Location from "../foundation/event/Location.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as FileMutation from "../file/FileMutation.ts"
import * as FileSystem from "../file/FileSystem.ts"
import * as ImageV2 from "../file/image/ImageV2.ts"
import * as LocationMutation from "../file/LocationMutation.ts"
import * as FileSystemSearch from "../file/search/FileSystemSearch.ts"
import * as Watcher from "../file/watcher/Watcher.ts"
import * as SnapshotV2 from "../project/snapshot/SnapshotV2.ts"
import * as Pty from "../project/terminal/Pty.ts"
import * as ProjectCopy from "../project/worktree/ProjectCopy.ts"
import * as QuestionV2 from "../session/next/QuestionV2.ts"
import * as SessionTodo from "../session/next/SessionTodo.ts"

/**
 * Being listed doesn't start a service: the map builds it when it is first named in a location.
 * Only Watcher.node and ProjectCopy.refreshNode begin with the directory, through
 * LocationStart.ts. Location.node is a placeholder that the map replaces with a node bound to the
 * location at hand, so the others learn from it where they are.
 */
export const locationServices = LayerNode.group([
  Location.node,
  FileSystemSearch.node,
  FileSystem.node,
  Watcher.node,
  LocationMutation.node,
  FileMutation.node,
  ImageV2.node,
  ProjectCopy.node,
  ProjectCopy.refreshNode,
  Pty.node,
  SnapshotV2.node,
  QuestionV2.node,
  SessionTodo.node,
])
