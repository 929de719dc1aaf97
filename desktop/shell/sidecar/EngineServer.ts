/** What the engine's process needs of the engine: an HTTP server that can be started and stopped. */
export interface EngineServer {
  /** Resolves when the server accepts requests, and fails when it can't listen. */
  listen(options: ListenOptions): Promise<Listener>
}

export interface ListenOptions {
  readonly hostname: string
  readonly port: number
  /** Every request has to carry these, by basic authentication. */
  readonly username: string
  readonly password: string
  /** Origins of pages that may call the server. */
  readonly cors: readonly string[]
}

export interface Listener {
  stop(): Promise<void>
}
