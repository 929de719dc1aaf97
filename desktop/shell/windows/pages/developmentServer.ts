/** While pages are being written, names the server that has them fresh, such as "http://127.0.0.1:5173". */
export const DEVELOPMENT_SERVER = "VANTELO_RENDERER_URL"

export const developmentServer = (): URL | undefined => URL.parse(process.env[DEVELOPMENT_SERVER] ?? "") ?? undefined

/** Asks the server for what the pages want. They keep their own address, and so their bridge and their storage. */
export const fetchFresh = async (server: URL, request: Request): Promise<Response> => {
  const { pathname, search } = new URL(request.url)
  const address = Object.assign(new URL(server), { pathname, search })
  const response = await fetch(address, { headers: only(request.headers, ["accept", "if-none-match"]) })
  const headers = only(response.headers, ["content-type", "cache-control", "etag"])
  return new Response(response.body, { status: response.status, headers })
}

const only = (headers: Headers, names: readonly string[]) =>
  names.flatMap((name): [string, string][] => {
    const value = headers.get(name)
    return value === null ? [] : [[name, value]]
  })
