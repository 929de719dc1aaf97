/** How the page at the end of a login looks. It has to stand alone: the server behind it is gone a moment later. */

export const LIGHT_VARS = `
  --qz-bg: #f8f8f8;
  --qz-card: #fcfcfc;
  --qz-text-strong: #171717;
  --qz-text-base: #6f6f6f;
  --qz-text-weak: #8f8f8f;
  --qz-border-weak: #e5e5e5;
  --qz-icon-strong: #171717;
  --qz-icon-base: #8f8f8f;
  --qz-icon-weak: #dbdbdb;
  --qz-success: #2dba26;
  --qz-error: #ed4831;
  --qz-detail-bg: #fff8f6;
  --qz-detail-border: #fdc3b7;
  --qz-shadow: 0 16px 48px -6px rgba(0,0,0,.10), 0 6px 12px -2px rgba(0,0,0,.05), 0 1px 2px rgba(0,0,0,.06);
`

/**
 * Has the same names as LIGHT_VARS. STYLES leaves the light values on the root underneath, so a
 * name left out here would keep its light colour on a dark page.
 */
export const DARK_VARS = `
  --qz-bg: #101010;
  --qz-card: #161616;
  --qz-text-strong: rgba(255,255,255,.936);
  --qz-text-base: rgba(255,255,255,.618);
  --qz-text-weak: rgba(255,255,255,.422);
  --qz-border-weak: #282828;
  --qz-icon-strong: #ededed;
  --qz-icon-base: #7e7e7e;
  --qz-icon-weak: #343434;
  --qz-success: #12c905;
  --qz-error: #fc533a;
  --qz-detail-bg: #28110c;
  --qz-detail-border: #6a1206;
  --qz-shadow: 0 16px 48px -6px rgba(0,0,0,.55), 0 6px 12px -2px rgba(0,0,0,.35), 0 1px 2px rgba(0,0,0,.4);
`

/**
 * Without data-theme on the root the system's preference decides; "dark" or "light" there
 * overrules it, so the media query passes over a light root. The card holds all three icons and
 * its data-status picks the one displayed, so changing that attribute is enough to swap them. The
 * pre must get no display of its own: that would beat the browser's rule for the hidden attribute,
 * and a blank detail would show as an empty box.
 */
export const STYLES = `
:root { color-scheme: light; ${LIGHT_VARS} }
@media (prefers-color-scheme: dark) { :root:not([data-theme="light"]) { color-scheme: dark; ${DARK_VARS} } }
:root[data-theme="dark"] { color-scheme: dark; ${DARK_VARS} }
:root[data-theme="light"] { color-scheme: light; ${LIGHT_VARS} }
* { box-sizing: border-box; margin: 0; }
body {
  min-height: 100vh;
  display: grid;
  place-items: center;
  padding: 24px;
  background: var(--qz-bg);
  color: var(--qz-text-base);
  font: 15px/1.5 system-ui, sans-serif;
}
.card {
  width: min(100%, 420px);
  padding: 32px;
  border: 1px solid var(--qz-border-weak);
  border-radius: 12px;
  background: var(--qz-card);
  box-shadow: var(--qz-shadow);
  text-align: center;
}
.brand { margin-bottom: 32px; color: var(--qz-icon-strong); }
.brand svg { display: block; height: 14px; margin: auto; }
.status { height: 30px; margin-bottom: 16px; }
.status svg { display: none; margin: auto; }
[data-status="pending"] .pending { display: block; color: var(--qz-icon-base); }
[data-status="success"] .success { display: block; color: var(--qz-success); }
[data-status="error"] .error { display: block; color: var(--qz-error); }
.spinner { animation: turn 0.8s linear infinite; }
@keyframes turn { to { transform: rotate(360deg); } }
@media (prefers-reduced-motion: reduce) { .spinner { animation: none; } }
h1 { margin-bottom: 8px; color: var(--qz-text-strong); font-size: 18px; font-weight: 600; }
pre {
  max-height: 160px;
  margin-top: 16px;
  padding: 12px;
  overflow: auto;
  border: 1px solid var(--qz-detail-border);
  border-radius: 8px;
  background: var(--qz-detail-bg);
  color: var(--qz-text-strong);
  font: 13px/1.5 ui-monospace, monospace;
  text-align: left;
  white-space: pre-wrap;
  overflow-wrap: anywhere;
}
footer { margin-top: 24px; color: var(--qz-text-weak); font-size: 13px; }
`

/**
 * Open strokes between 2 and 20 in height: drawn 3 wide they reach from 0.5 to 21.5, within the 22
 * of the viewBox in WORDMARK.
 */
const letters = {
  T: "M0 2h14M7 2v18",
  E: "M13 2H1v18h12M1 11h10",
  S: "M13 5.5C12 3 10 2 7 2 3.5 2 1.5 4 1.5 6.5S3.5 10.5 7 11s6 2 6 4.5S10.5 20 7 20c-3.5 0-5.5-1.5-6.5-4",
  A: "M0 20 7.5 2 15 20M3 14h9",
  R: "M1 20V2h7a5 5 0 0 1 0 10H1M8 12l5.5 8",
} as const

/**
 * The cast hides a letter without an entry in letters, whose path would read "undefined". Letters
 * stand 23 apart, so the eighth starts at 161 and the viewBox ends at 176: a longer word needs a
 * wider one.
 */
const word = "TESSARET".split("") as ReadonlyArray<keyof typeof letters>

/** The engine's name. */
export const WORDMARK = `<svg viewBox="-2 0 178 22" fill="none" stroke="currentColor" stroke-width="3" role="img" aria-label="Tessaret">${word
  .map((letter, place) => `<path d="${letters[letter]}" transform="translate(${place * 23})"/>`)
  .join("")}</svg>`

/**
 * The strokes begin inside the opening svg tag and have to close it themselves, which lets an icon
 * add attributes first. The name becomes the class that STYLES pairs with data-status.
 */
const icon = (name: string, strokes: string) =>
  `<svg class="${name}" width="30" height="30" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round"${strokes}</svg>`

const circle = `<circle cx="12" cy="12" r="9"/>`

export const ICON_CHECK = icon("success", ` stroke-linejoin="round">${circle}<path d="m8 12.5 2.75 2.750L16 9.5"/>`)
export const ICON_CROSS = icon("error", ` stroke-linejoin="round">${circle}<path d="m9 9 6 6m0-6-6 6"/>`)
/**
 * The arc is the quarter from (21,12) to (12,3) of the faint ring. Both are centred in the 24 by
 * 24 viewBox, so the icon turns in place.
 */
export const ICON_SPINNER = icon(
  "pending spinner",
  `><circle cx="12" cy="12" r="9" opacity="0.2"/><path d="M21 12a9 9 0 0 0-9-9"/>`,
)
