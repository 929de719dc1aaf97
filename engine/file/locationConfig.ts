import { Effect } from "effect"
import * as Config from "../config/Config.ts"
import * as Location from "../foundation/event/Location.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"

/** The configuration of the location, for services that are built for one and so know no instance. */
export const locationConfig = Effect.gen(function* () {
  const config = yield* Config.Service
  const { directory, project, vcs } = yield* Location.Service
  const worktree = project.directory
  const instance = { directory, worktree, project: { id: project.id, worktree, vcs: vcs?.type } }
  return yield* Effect.provideService(config.get(), InstanceRef, instance)
})
