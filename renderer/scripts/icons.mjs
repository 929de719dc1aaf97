// Copies the drawings that the interface uses out of the icon package into the kit's two tables.
// To add an icon, add its row here and run `node renderer/scripts/icons.mjs`.
import { readFile, writeFile } from "node:fs/promises"
import { createRequire } from "node:module"
import { format } from "oxfmt"
import { toOpenVariant } from "../session-ui/kit/chooseIconName.ts"
import { ICON_MAPS } from "../session-ui/kit/fileIconMaps.ts"

const settings = JSON.parse(await readFile(new URL("../../.oxfmtrc.json", import.meta.url), "utf8"))
const require = createRequire(import.meta.url)
const { icons: drawings } = require("@iconify-json/fluent/icons.json")
const files = require("@iconify-json/material-icon-theme/icons.json")

/** Product pages and tool cards: name in the interface, drawing in the package. */
const icons = {
  archive: "archive-20",
  "arrow-right": "arrow-right-20",
  "arrow-up": "arrow-up-20",
  beautify: "paint-brush-sparkle-20",
  calibrate: "slide-search-20",
  check: "checkmark-20",
  "check-small": "checkmark-20",
  "chevron-down": "chevron-down-20",
  "chevron-grabber-vertical": "chevron-up-down-20",
  "chevron-left": "chevron-left-20",
  "chevron-right": "chevron-right-20",
  "circle-ban-sign": "prohibited-20",
  "circle-check": "checkmark-circle-20",
  close: "dismiss-20",
  copy: "copy-20",
  "dot-grid": "grid-dots-20",
  download: "arrow-download-20",
  edit: "edit-20",
  enter: "arrow-enter-left-20",
  fill: "slide-text-edit-20",
  folder: "folder-20",
  help: "question-circle-20",
  "layer-backward": "position-backward-20",
  "layer-forward": "position-forward-20",
  "magnifying-glass": "search-16",
  minus: "subtract-20",
  models: "brain-circuit-20",
  "new-session": "add-20",
  "open-file": "document-arrow-up-20",
  photo: "image-20",
  plus: "add-20",
  projects: "folder-open-20",
  quick: "flash-20",
  redo: "arrow-redo-20",
  selector: "chevron-up-down-20",
  server: "server-20",
  settings: "settings-20",
  shield: "shield-checkmark-20",
  slides: "slide-multiple-20",
  sparkle: "sparkle-20",
  "square-arrow-top-right": "open-20",
  standard: "flow-20",
  status: "pulse-20",
  stop: "stop-20",
  subagent: "bot-16",
  template: "slide-layout-20",
  trash: "delete-20",
  undo: "arrow-undo-20",
  warning: "warning-20",
}

const halves = [
  "M3.5 10V5A1.5 1.5 0 0 1 5 3.5h10A1.5 1.5 0 0 1 16.5 5v5z",
  "M3.5 10v5A1.5 1.5 0 0 0 5 16.5h10a1.5 1.5 0 0 0 1.5-1.5v-5z",
]
const status = `<path stroke="currentColor" stroke-linecap="round" d="${halves.join("")}M6.5 6.75h1M6.5 13.25h1"/>`
const tinted = `<path fill="currentColor" fill-opacity=".1" d="${halves.join("")}"/>`

/** Session views: as above, or a drawing of our own on 20 units. The order is the order in the sprite. */
const sessionIcons = {
  edit: "edit-16",
  "folder-add-left": "folder-add-16",
  folder: "folder-16",
  branch: "branch-16",
  "grid-plus": "apps-add-in-16",
  help: "question-circle-16",
  "sidebar-right": "panel-right-20",
  status: { body: status },
  "status-active": { body: tinted + status },
  "magnifying-glass": "search-16",
  menu: "navigation-16",
  plus: "add-16",
  "settings-gear": "settings-16",
  "chevron-down": "chevron-down-16",
  collapse: "arrow-minimize-16",
  check: "checkmark-16",
  monitor: "desktop-16",
  "workspace-new": "window-new-16",
  "workspace-isolated": "window-shield-16",
  workspace: "window-16",
  close: "dismiss-20",
  "xmark-small": "dismiss-16",
  "outline-xmark": "dismiss-16",
  "outline-chevron-down": "chevron-down-16",
  "outline-dots": "more-horizontal-16",
  expand: "arrow-maximize-16",
  filetree: "text-bullet-list-tree-16",
  split: "layout-column-two-16",
  unified: "layout-row-two-16",
  review: "document-search-20",
  "outline-sliders": "options-16",
  "outline-copy": "copy-16",
  "outline-square-arrow": "open-16",
  "outline-share": "share-16",
  reset: "arrow-reset-20",
  "outline-reset": "arrow-counterclockwise-20",
  archive: "archive-16",
}

const drawing = (source) => {
  const found = typeof source === "string" ? drawings[`${source}-regular`] : source
  if (!found) throw new Error(`The icon package has no drawing ${source}`)
  const { body, width = 20, height = 20 } = found
  return { viewBox: `0 0 ${width} ${height}`, body }
}

const write = async (file, table) => {
  const text = `/*! Drawings: Fluent UI System Icons, MIT License, Copyright (c) Microsoft Corporation */
/** Written by scripts/icons.mjs: add icons there. */
export const icons = ${JSON.stringify(table, null, 2)} as const\n`
  const { code } = await format(file, text, settings)
  await writeFile(new URL(`../session-ui/kit/${file}`, import.meta.url), code)
}

const mapValues = (table, change) =>
  Object.fromEntries(Object.entries(table).map(([name, value]) => [name, change(value)]))

await write(
  "icons.ts",
  mapValues(icons, (source) => drawing(source).body),
)
await write("v2/icons.ts", mapValues(sessionIcons, drawing))

/** Only the plain folder has another name in the package. */
const packagedName = (name) =>
  name
    .replaceAll("_", "-")
    .replace(/([a-z0-9])([A-Z])/g, "$1-$2")
    .toLowerCase()
    .replace(/^folder(-open)?$/, "folder-base$1")

const fileSymbol = (name) => {
  const found = files.icons[packagedName(name)]
  if (!found) throw new Error(`The icon package has no drawing ${packagedName(name)}`)
  const { body, left = 0, top = 0, width = files.width ?? 16, height = files.height ?? 16 } = found
  // Ids count for the whole file.
  const own = body.replace(/\b(id="|url\(#|href="#)/g, `$1${name}-`)
  return `<symbol id="${name}" viewBox="${left} ${top} ${width} ${height}">${own}</symbol>`
}

const { fileNames, fileExtensions, folderNames, defaults } = ICON_MAPS
const folderIcons = [...folderNames.values(), defaults.folder]
const names = new Set([...fileNames.values(), ...fileExtensions.values(), ...folderIcons, defaults.file])
for (const name of folderIcons) names.add(toOpenVariant(name))

await writeFile(
  new URL("../session-ui/kit/file-icons.svg", import.meta.url),
  `<!-- Drawings: Material Icon Theme, MIT License, Copyright (c) Material Extensions. Written by scripts/icons.mjs. -->
<svg xmlns="http://www.w3.org/2000/svg">
${[...names].map(fileSymbol).join("\n")}
</svg>
`,
)
