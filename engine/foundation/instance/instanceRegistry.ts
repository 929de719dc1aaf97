/** Releases what a service outside the instance still holds for its directory. */
export type Disposer = (directory: string) => Promise<void>

const disposers = new Set<Disposer>()

/** Has the disposer called for every instance that goes away, until the returned function is. */
export const registerDisposer = (disposer: Disposer): (() => void) => {
  disposers.add(disposer)
  return () => void disposers.delete(disposer)
}

/** Resolves when every disposer has settled; one that fails doesn't hold up the others. */
export const disposeInstance = async (directory: string): Promise<void> => {
  await Promise.allSettled([...disposers].map(async (dispose) => dispose(directory)))
}
