import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Location from "../../../../foundation/event/Location.ts"
import * as LayerNode from "../../../../foundation/service/LayerNode.ts"
import * as Project from "../../../../project/Project.ts"
import * as ProjectCopy from "../../../../project/worktree/ProjectCopy.ts"
import { ProjectCopyError } from "../../../answer/apiErrors.ts"
import { here } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

type Failure = Effect.Error<ReturnType<ProjectCopy.Interface["create" | "remove" | "refresh"]>>

const messageOf = (failure: Failure): string => {
  switch (failure._tag) {
    case "ProjectCopy.SourceDirectoryNotFoundError":
      return `Project copy source not found: ${failure.directory}`
    case "ProjectCopy.DestinationExistsError":
      return `Project copy destination already exists: ${failure.directory}`
    case "ProjectCopy.DirectoryUnavailableError":
      return `Project copy directory unavailable: ${failure.directory}`
    case "ProjectCopy.InvalidDirectoryError":
      return `Invalid project copy directory: ${failure.directory}`
    case "ProjectCopy.StrategyUnavailableError":
      return `Project copy strategy unavailable: ${failure.strategy}`
    default:
      return failure.message
  }
}

const refused = (failure: Failure) => {
  const forceRequired = failure._tag === "Git.WorktreeError" ? failure.forceRequired : undefined
  return new ProjectCopyError({ name: "ProjectCopyError", data: { message: messageOf(failure), forceRequired } })
}

const copiesHere = <A, R>(work: Effect.Effect<A, Failure, R>) =>
  here(LayerNode.group([Location.node, Project.node, ProjectCopy.node]), Effect.mapError(work, refused))

export const projectCopyHandlers = HttpApiBuilder.group(ServerApi, "server.projectCopy", (handlers) =>
  handlers.handleAll({
    "projectCopy.create": Effect.fn("ProjectCopyHttpApi.create")(({ params, payload }) =>
      copiesHere(
        Effect.gen(function* () {
          const { directory: sourceDirectory } = (yield* Location.Service).project
          // Only projects that were opened have directories, and this may be the first that anybody asks of it.
          yield* Project.use.fromDirectory(sourceDirectory)
          return yield* ProjectCopy.use.create({ ...payload, ...params, sourceDirectory })
        }),
      ),
    ),
    "projectCopy.remove": Effect.fn("ProjectCopyHttpApi.remove")(({ params, payload }) =>
      copiesHere(ProjectCopy.use.remove({ ...payload, ...params })),
    ),
    "projectCopy.refresh": Effect.fn("ProjectCopyHttpApi.refresh")(({ params }) =>
      copiesHere(Effect.asVoid(ProjectCopy.use.refresh(params))),
    ),
  }),
)
