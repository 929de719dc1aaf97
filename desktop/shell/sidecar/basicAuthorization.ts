/** The user that the engine's server knows. */
export const ENGINE_USERNAME = "tessaret"

/** The value of an `authorization` header. */
export const basicAuthorization = (username: string, password: string): string =>
  `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`
