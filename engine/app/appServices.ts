/** The engine's services, one set for the whole process. A service joins with its node. */
import * as Account from "../config/Account.ts"
import * as Config from "../config/Config.ts"
import * as Auth from "../foundation/credential/Auth.ts"
import * as Database from "../foundation/database/Database.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as Ripgrep from "../file/ripgrep/Ripgrep.ts"
import * as Git from "../git/Git.ts"
import * as Vcs from "../git/Vcs.ts"
import * as Npm from "../package/Npm.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as Project from "../project/Project.ts"
import * as Snapshot from "../project/snapshot/Snapshot.ts"
import * as Worktree from "../project/worktree/Worktree.ts"
import * as BackgroundJob from "../session/BackgroundJob.ts"
import * as Session from "../session/Session.ts"
import * as SessionProjector from "../session/SessionProjector.ts"
import * as Storage from "../session/storage/Storage.ts"
import * as SessionShare from "../share/SessionShare.ts"
import { serverServices } from "../server/serverServices.ts"

/**
 * The group only names nodes; each node brings its layer and the nodes that it depends on. A
 * service can therefore also come in through another node: Vcs.node and Snapshot.node are
 * dependencies of the node in bootstrapInstance.ts as well. The services of a single location,
 * those of locationServices.ts, aren't entries here. They are reached through
 * LocationServiceMap.node, which builds them for each location when they are first named, so that
 * two directories don't share them. What is listed here is shared by all directories and must keep
 * their states apart itself.
 */
export const appServices = LayerNode.group([
  Npm.node,
  FSUtil.node,
  Database.node,
  Auth.node,
  Account.node,
  Config.node,
  Git.node,
  Ripgrep.node,
  Storage.node,
  Snapshot.node,
  Plugin.node,
  Session.node,
  SessionProjector.node,
  BackgroundJob.node,
  RuntimeFlags.node,
  EventV2Bridge.node,
  InstanceStore.node,
  Project.node,
  Vcs.node,
  Worktree.node,
  LocationServiceMap.node,
  SessionShare.node,
  serverServices,
])
