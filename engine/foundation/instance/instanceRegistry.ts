/** Releases what a service outside the instance still holds for its directory. */
export type Disposer = (directory: string) => Promise<void>

export interface Options {
  /**
   * Set by services that have work going on in a directory. They come first: the last steps of that work need the other
   * services, and would build their state anew if it were gone already.
   */
  readonly endsWork?: boolean | undefined
}

const ofWork = new Set<Disposer>()
const others = new Set<Disposer>()

/** Has the disposer called for every instance that goes away, until the returned function is. */
export const registerDisposer = (disposer: Disposer, { endsWork = false }: Options = {}): (() => void) => {
  const disposers = endsWork ? ofWork : others
  disposers.add(disposer)
  return () => void disposers.delete(disposer)
}

/** Resolves when every disposer has settled; one that fails doesn't hold up the others. */
export const disposeInstance = async (directory: string): Promise<void> => {
  for (const disposers of [ofWork, others])
    await Promise.allSettled([...disposers].map(async (dispose) => dispose(directory)))
}
