import { developmentServer } from "./developmentServer.ts"

/** Has reports of a page's crash tell what its scripts were doing. */
export const documentPolicyHeader = "Document-Policy"
export const documentPolicy = "include-js-call-stacks-in-crash-reports"

/** The headers that say what a page may do. */
export const pagePolicies = (): Readonly<Record<string, string>> => ({
  [documentPolicyHeader]: documentPolicy,
  "Content-Security-Policy": Object.entries(contentPolicy(developmentServer()))
    .map(([kind, sources]) => [kind, ...sources].join(" "))
    .join("; "),
})

/** Pages load everything from their own address and run no script that stands in their text. */
const contentPolicy = (server: URL | undefined): Readonly<Record<string, readonly string[]>> => ({
  "default-src": ["'self'"],
  // Previews of slides come within messages.
  "img-src": ["'self'", "data:"],
  // A theme of the user's own comes as a style element.
  "style-src": ["'self'", "'unsafe-inline'"],
  // The application's processes are reached through the loopback interface.
  "connect-src": ["'self'", "http://127.0.0.1:*", ...(server ? [`ws://${server.host}`] : [])],
  "frame-src": ["'none'"],
  "object-src": ["'none'"],
  "base-uri": ["'none'"],
  "form-action": ["'none'"],
  "frame-ancestors": ["'none'"],
})
