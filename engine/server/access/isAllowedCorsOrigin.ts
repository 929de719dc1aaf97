export interface CorsOptions {
  /** Further origins, as browsers write them. */
  readonly cors?: ReadonlyArray<string> | undefined
}

const prefixes = ["http://localhost:", "http://127.0.0.1:", "qz://renderer"]

const webViews = ["tauri://localhost", "http://tauri.localhost", "https://tauri.localhost"]

/** Whether pages of that origin may call the engine. What isn't sent by a page has none. */
export const isAllowedCorsOrigin = (origin: string | undefined, { cors = [] }: CorsOptions = {}): boolean =>
  !origin || prefixes.some((prefix) => origin.startsWith(prefix)) || webViews.includes(origin) || cors.includes(origin)
