/** The current workspace of code that runs outside effects. */
import * as LocalContext from "./LocalContext.ts"

const context = LocalContext.create<{ readonly workspaceID: string | undefined }>("instance")

const current = () => {
  try {
    return context.use().workspaceID
  } catch (error) {
    if (error instanceof LocalContext.NotFound) return undefined
    throw error
  }
}

export const WorkspaceContext = {
  provide: <A>({ workspaceID, fn }: { readonly workspaceID: string | undefined; readonly fn: () => Promise<A> }) =>
    context.provide({ workspaceID }, fn),
  /** Runs a callback under the workspace in which it was made. */
  restore: <A>(workspaceID: string | undefined, fn: () => A): A => context.provide({ workspaceID }, fn),
  get workspaceID(): string | undefined {
    return current()
  },
}
