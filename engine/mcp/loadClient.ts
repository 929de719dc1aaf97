/** The MCP library, once somebody has a server: it takes a fifth of a second. */
export const loadClient = () => import("@modelcontextprotocol/client")
