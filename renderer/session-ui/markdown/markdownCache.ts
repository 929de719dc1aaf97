/** A rendered piece of markdown. */
interface CachedMarkdown {
  readonly raw: string
  readonly hash: string
  readonly html: string
}

const mostEntries = 5000

/** What all views of the page have rendered, the least recently used first. */
const cache = new Map<string, CachedMarkdown>()

export const getCachedMarkdown = (key: string): CachedMarkdown | undefined => cache.get(key)

export const touchCachedMarkdown = (key: string, entry: CachedMarkdown): void => {
  cache.delete(key)
  cache.set(key, entry)
  const [oldest] = cache.keys()
  if (cache.size > mostEntries && oldest !== undefined) cache.delete(oldest)
}
