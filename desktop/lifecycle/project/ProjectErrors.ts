/** No project has this id, or it was deleted. */
export class VanteloProjectNotFoundError extends Error {
  override readonly name = "VanteloProjectNotFoundError"

  constructor() {
    super("Project not found")
  }
}

/** Projects of this kind have no such page. */
export class VanteloWorkspaceNotAvailableError extends Error {
  override readonly name = "VanteloWorkspaceNotAvailableError"

  constructor() {
    super("Workspace is not available for this project workflow")
  }
}
