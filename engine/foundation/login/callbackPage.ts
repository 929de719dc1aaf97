/** What people see in their browser at the end of a login: `success({ provider: "xAI" })` gives the document. */
import { ICON_CHECK, ICON_CROSS, ICON_SPINNER, STYLES, WORDMARK } from "./callbackStyle.ts"

interface Card {
  readonly status: "pending" | "success" | "error"
  readonly headline: string
  /** Markup. */
  readonly message: string
  readonly detail?: string
  readonly footnote: string
}

export interface Options {
  /** With whom Tessaret is being connected. */
  readonly provider?: string
}

const references: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
}

export const escapeHtml = (value: string): string => value.replace(/[&<>"']/g, (character) => references[character]!)

/** The value as a literal that can't end the script around it. */
export const scriptString = (value: unknown): string => JSON.stringify(value).replaceAll("<", "\\u003c")

/** A browser may refuse: it closes only the windows that a script has opened. */
export const AUTO_CLOSE_SCRIPT = "setTimeout(() => { try { window.close() } catch {} }, 2500)"

/** The words of an outcome. `provider` is markup or plain text, as the message shall be. */
const outcomes = {
  success: (provider?: string) => ({
    headline: "Authorization successful",
    message: provider ? `Tessaret is now connected to ${provider}.` : "Tessaret is now authorized.",
    footnote: "You can close this window.",
  }),
  error: (provider?: string) => ({
    headline: "Authorization failed",
    message: provider
      ? `Tessaret couldn't finish connecting to ${provider}.`
      : "Tessaret couldn't complete authorization.",
    footnote: "Close this window and try again from Tessaret.",
  }),
}

const markup = (provider?: string) => provider && escapeHtml(provider)

const render = ({ status, headline, message, detail = "", footnote }: Card, script?: string): string => {
  const details = escapeHtml(detail.trim())
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>${escapeHtml(headline)} · Tessaret</title>
<style>${STYLES}</style>
</head>
<body>
<main id="qz-card" class="card" data-status="${status}" role="status" aria-live="polite">
<div class="brand">${WORDMARK}</div>
<div class="status" aria-hidden="true">${ICON_SPINNER}${ICON_CHECK}${ICON_CROSS}</div>
<h1 id="qz-headline">${escapeHtml(headline)}</h1>
<p id="qz-message">${message}</p>
<pre id="qz-detail"${details ? "" : " hidden"}>${details}</pre>
<footer id="qz-footnote">${escapeHtml(footnote)}</footer>
</main>
${script ? `<script>${script}</script>\n` : ""}</body>
</html>
`
}

export const success = ({ provider, autoClose = true }: Options & { readonly autoClose?: boolean } = {}): string =>
  render({ status: "success", ...outcomes.success(markup(provider)) }, autoClose ? AUTO_CLOSE_SCRIPT : undefined)

export const error = (detail: string, { provider }: Options = {}): string =>
  render({ status: "error", ...outcomes.error(markup(provider)), detail })

/** Hands the part of the address behind "#", which no server is sent, to `tokenPath`. */
const finishingScript = (tokenPath: string, provider?: string) => `
const show = (status, { headline, message, footnote }, detail = "") => {
  const find = (name) => document.getElementById("qz-" + name)
  find("card").dataset.status = status
  find("headline").textContent = headline
  find("message").textContent = message
  find("detail").textContent = detail.trim()
  find("detail").hidden = !detail.trim()
  find("footnote").textContent = footnote
}
const report = () => {
  const fragment = new URLSearchParams(location.hash.slice(1))
  const query = new URLSearchParams(location.search)
  const read = (name) => fragment.get(name) || query.get(name)
  if (read("error")) return { error: read("error"), error_description: read("error_description") || "", state: read("state") || "" }
  return {
    access_token: fragment.get("access_token") || "",
    expires_in: fragment.get("expires_in") || "0",
    state: fragment.get("state") || "",
  }
}
const finish = async () => {
  const body = report()
  history.replaceState(null, "", location.pathname)
  const answer = await fetch(new URL(${scriptString(tokenPath)}, location.origin), {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  })
  if (!answer.ok) throw new Error((await answer.text().catch(() => "")) || "callback failed (" + answer.status + ")")
  if (body.error) throw new Error(body.error_description || body.error)
}
finish().then(
  () => {
    show("success", ${scriptString(outcomes.success(provider))})
    ${AUTO_CLOSE_SCRIPT}
  },
  (failure) => show("error", ${scriptString(outcomes.error(provider))}, failure instanceof Error ? failure.message : String(failure)),
)
`

/** For providers that put the token into the page's own address. The page brings it to the server. */
export const bootstrap = ({ provider, tokenPath }: Options & { readonly tokenPath: string }): string => {
  const whose = provider ? `your ${escapeHtml(provider)} ` : ""
  const card: Card = {
    status: "pending",
    headline: "Finishing sign-in",
    message: `Completing ${whose}authorization.`,
    footnote: "You can close this window once sign-in finishes.",
  }
  return render(card, finishingScript(tokenPath, provider))
}
