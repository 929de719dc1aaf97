/** One endpoint of the engine's server, with what it takes and answers. */
export interface Operation<Input = unknown, Output = unknown> {
  readonly method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE"
  /** With the names of its parameters in braces: "/session/{sessionID}". */
  readonly path: string
  /** Parameters that travel in the address although there is a body. */
  readonly query: readonly string[]
  /** Parameters of the path that stand in the body once more. */
  readonly repeated: readonly string[]
  readonly types?: { readonly input: Input; readonly output: Output }
}

/** Parameters of path, query and body stand side by side, by their names. */
export const operation = <Input, Output>(
  method: Operation["method"],
  path: string,
  query: readonly string[] = [],
  repeated: readonly string[] = [],
): Operation<Input, Output> => ({ method, path, query, repeated })

export type InputOf<One> = One extends Operation<infer Input, any> ? Input : never
export type OutputOf<One> = One extends Operation<any, infer Output> ? Output : never

type Parameters = Readonly<Record<string, unknown>>

type Serialize = (parameters: Parameters) => string

/** For a server that wants them in another form. */
export interface Serializers {
  readonly bodySerializer?: Serialize | undefined
  readonly querySerializer?: Serialize | undefined
}

export interface OperationRequest {
  readonly url: string
  readonly method: string
  readonly body: string | undefined
}

/** Sorts the parameters into path, query and body. */
export const requestOf = (
  baseUrl: string,
  operation: Operation,
  input: Parameters,
  { bodySerializer = JSON.stringify, querySerializer = pairsIn }: Serializers = {},
): OperationRequest => {
  const { method, path, query, repeated } = operation
  const rest = new Map(Object.entries(input).filter(([, value]) => value !== undefined))
  const take = (name: string) => {
    const value = rest.get(name)
    if (!repeated.includes(name)) rest.delete(name)
    return value
  }
  const filled = path.replaceAll(/\{(\w+)\}/g, (_, name: string) => encodeURIComponent(String(take(name) ?? "")))
  const names = method === "GET" || method === "DELETE" ? [...rest.keys()] : query
  const search = querySerializer(Object.fromEntries(names.map((name) => [name, take(name)])))
  const hasBody = method !== "GET" && rest.size > 0
  return {
    url: `${baseUrl.replace(/\/$/, "")}${filled}${search && `?${search}`}`,
    method,
    body: hasBody ? bodySerializer(Object.fromEntries(rest)) : undefined,
  }
}

const pairsIn: Serialize = (query) =>
  Object.entries(query)
    .flatMap(([name, value]) => pairsOf(name, value))
    .join("&")

/** Lists repeat their name, records put their keys in brackets behind it. */
const pairsOf = (name: string, value: unknown): readonly string[] => {
  if (value === undefined || value === null) return []
  if (Array.isArray(value)) return value.flatMap((each) => pairsOf(name, each))
  if (typeof value === "object") return Object.entries(value).flatMap(([key, each]) => pairsOf(`${name}[${key}]`, each))
  return [`${encodeURIComponent(name)}=${encodeURIComponent(String(value))}`]
}
