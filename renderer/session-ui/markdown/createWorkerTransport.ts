interface KeyedRequest {
  readonly key: string
  readonly id: number
}

interface TransportInput<Request> {
  readonly post: (request: Request) => void
  /** Told of a request that a newer one has replaced before it was posted. */
  readonly supersede: (request: Request) => void
}

/** Has at most one request of each key under way. Of those that come meanwhile, only the newest is posted. */
export const createWorkerTransport = <Request extends KeyedRequest>({ post, supersede }: TransportInput<Request>) => {
  const active = new Map<string, number>()
  const queued = new Map<string, Request>()

  const begin = (request: Request) => {
    active.set(request.key, request.id)
    post(request)
  }
  const drop = (key: string) => {
    const request = queued.get(key)
    queued.delete(key)
    if (request) supersede(request)
  }

  return {
    send: (request: Request): void => {
      if (!active.has(request.key)) return begin(request)
      drop(request.key)
      queued.set(request.key, request)
    },
    /** The request was answered. */
    complete: (key: string, id: number): void => {
      if (active.get(key) !== id) return
      active.delete(key)
      const next = queued.get(key)
      queued.delete(key)
      if (next) begin(next)
    },
    dispose: (key: string): void => {
      active.delete(key)
      drop(key)
    },
    reset: (): void => {
      active.clear()
      for (const key of queued.keys()) drop(key)
    },
  }
}
