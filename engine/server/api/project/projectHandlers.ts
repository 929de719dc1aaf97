import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as FSUtil from "../../../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../../../foundation/instance/InstanceState.ts"
import * as InstanceStore from "../../../project/InstanceStore.ts"
import * as Project from "../../../project/Project.ts"
import * as ProjectV2 from "../../../project/ProjectV2.ts"
import { ProjectNotFoundError } from "../../answer/apiErrors.ts"
import { markInstanceForReload } from "../../instance/beforeResponse.ts"
import { notDirectory } from "../../instance/requestLocation.ts"
import { InstanceApi } from "../InstanceApi.ts"

const unknownProject = ({ projectID }: Project.NotFoundError) =>
  new ProjectNotFoundError({ projectID, message: `Project not found: ${projectID}` })

const isSame = (one: Project.Info, other: Project.Info) =>
  one.id === other.id && one.vcs === other.vcs && one.worktree === other.worktree

export const projectHandlers = HttpApiBuilder.group(
  InstanceApi,
  "project",
  Effect.fnUntraced(function* (handlers) {
    const files = yield* FSUtil.Service
    const instances = yield* InstanceStore.Service
    const projects = yield* Project.Service
    const places = yield* ProjectV2.Service

    /** The one of the request's directory, as it is now. Directories without a commit share a record, but not their place. */
    const current = Effect.gen(function* () {
      const { project } = yield* instances.load({ directory: yield* InstanceState.directory })
      return { ...((yield* projects.get(project.id)) ?? project), worktree: project.worktree, vcs: project.vcs }
    })

    return handlers.handleAll({
      list: Effect.fn("ProjectHttpApi.list")(() => projects.list()),
      current: Effect.fn("ProjectHttpApi.current")(() => current),
      initGit: Effect.fn("ProjectHttpApi.initGit")(function* () {
        const directory = yield* InstanceState.directory
        if (!(yield* files.isDir(directory))) return yield* notDirectory
        const former = yield* current
        const project = yield* projects.initGit({ directory, project: former })
        if (!isSame(project, former)) {
          yield* markInstanceForReload(instances, { directory, worktree: directory, project })
        }
        return project
      }),
      update: Effect.fn("ProjectHttpApi.update")(({ params, payload }) =>
        Effect.mapError(projects.update({ ...payload, ...params }), unknownProject),
      ),
      directories: Effect.fn("ProjectHttpApi.directories")(({ params }) => places.directories(params)),
    })
  }),
)
