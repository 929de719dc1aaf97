import { createHash } from "node:crypto"

const hashOf = (script: string) => `'sha256-${createHash("sha256").update(script).digest("base64")}'`

/** The page's own inline scripts may run, and no others. */
export const policyFor = (html = "", pictures = "https:"): string => {
  const inline = Array.from(
    html.matchAll(/<script(?![^>]*\ssrc\s*=)[^>]*>(.*?)<\/script>/gis),
    ([, script = ""]) => script,
  )
  const scripts = ["'self'", "'wasm-unsafe-eval'", ...new Set(inline.map(hashOf))].join(" ")
  return [
    "default-src 'self'",
    `script-src ${scripts}`,
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${pictures}`.trimEnd(),
    "font-src 'self' data:",
    "connect-src 'self' data:",
    "object-src 'none'",
    "base-uri 'self'",
    "frame-ancestors 'self'",
  ].join("; ")
}
