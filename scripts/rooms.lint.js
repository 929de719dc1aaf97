/**
 * A lint rule: a room leans only on the rooms above it in its block of this list, and on those that the block or the room
 * names. Types count too. What two rooms need goes to the upper one; what a room needs from further down, it states as a
 * contract of its own, and `app/` fulfils it.
 */
import { dirname, relative, resolve } from "node:path"

/** `on` takes the place of the rooms above. */
const blocks = [
  { folder: "contracts", rooms: [""] },
  {
    folder: "engine",
    rooms: [
      ...["service", "error", "identifier"].map((room) => `foundation/${room}`),
      ...["filesystem", "environment", "process"].map((room) => `foundation/${room}`),
      ...["lock", "instance", "log", "network", "database"].map((room) => `foundation/${room}`),
      ...["event", "credential", "login"].map((room) => `foundation/${room}`),
      "foundation",
      "package",
      "config",
      "plugin",
      "permission",
      "git",
      { room: "prompt", on: [] },
      "file",
      "project",
      { room: "llm", on: ["engine/foundation"] },
      "provider",
      "session",
      "agent",
      "lsp",
      "mcp",
      "tool",
      "loop",
      "auth",
      "share",
      { room: "client", on: [] },
      "server",
      "app",
      "",
      { room: "cli", on: ["engine"] },
    ],
  },
  {
    folder: "desktop",
    also: ["contracts", "engine/client"],
    rooms: [
      "files",
      "process",
      { room: "storage", on: ["contracts", "desktop/files"] },
      "runtime",
      "lifecycle",
      "templates",
      "workflows",
      "calibration",
      { room: "host", on: ["desktop/files", "desktop/process"] },
      { room: "shell/sidecar", on: ["engine", "desktop/shell", "desktop/host", "desktop/files", "desktop/process"] },
      { room: "shell", on: ["contracts", "desktop/host", "desktop/files", "desktop/process", "desktop/shell/sidecar"] },
      "app",
      "",
    ],
  },
  {
    folder: "plugin",
    also: [
      "contracts",
      ...["files", "process", "storage", "runtime", "lifecycle", "templates", "workflows", "calibration"].map(
        (room) => `desktop/${room}`,
      ),
    ],
    rooms: [""],
  },
  {
    folder: "renderer",
    also: ["contracts"],
    rooms: [
      "styles",
      "bridge",
      "localisation",
      "session-ui/kit",
      "pages/shared",
      "shell/projects",
      "shell/templates",
      "shell/settings",
      "pages",
      "shell",
      // The window never loads these: they are the engine's own page.
      { room: "session-ui/markdown", on: ["renderer/localisation", "renderer/session-ui/kit"] },
      {
        room: "session-ui/timeline",
        on: ["engine/client", "renderer/localisation", "renderer/session-ui/kit", "renderer/session-ui/markdown"],
      },
      "",
    ],
  },
]

const pathOf = (folder, room) => (room ? `${folder}/${room}` : folder)

const rooms = blocks.flatMap(({ folder, also = [], rooms: listed }) => {
  const paths = listed.map((entry) => pathOf(folder, entry.room ?? entry))
  return listed.map((entry, index) => ({
    path: paths[index],
    on: entry.on ?? [...also, ...paths.slice(0, index)],
  }))
})

const lies = (path) => (folder) => path === folder || path.startsWith(`${folder}/`)

/** The room with the longest name that fits. */
const roomOf = (path) =>
  rooms
    .filter((room) => lies(path)(room.path))
    .reduce((one, other) => (other.path.length > (one?.path.length ?? -1) ? other : one), undefined)

/** Tests, benchmarks, scripts and what only serves them may reach everywhere. */
const isFree = (path) => /\.(test|bench)\.tsx?$|(^|\/)(testing|fixture|scripts)\//.test(path)

const root = resolve(import.meta.dirname, "..")

const targetOf = (file, specifier) => {
  if (specifier.startsWith(".")) return relative(root, resolve(dirname(file), specifier))
  return specifier.startsWith("@vantelo/") ? specifier.slice("@vantelo/".length) : undefined
}

const complaint = (file, specifier) => {
  const from = relative(root, file).replaceAll("\\", "/")
  const target = targetOf(file, specifier)?.replaceAll("\\", "/")
  const room = roomOf(from)
  const other = target && roomOf(target)
  if (!room || !other || other === room || isFree(from) || target.endsWith("/package.json")) return undefined
  if (room.on.some(lies(other.path))) return undefined
  return `${room.path}/ may not lean on ${other.path}/. Move what both need to the upper room, or state here what is needed and let app/ fulfil it.`
}

const order = {
  create: (context) => {
    const check = (node) => {
      const message = typeof node?.value === "string" && complaint(context.filename, node.value)
      if (message) context.report({ node, message })
    }
    return {
      ImportDeclaration: ({ source }) => check(source),
      ExportAllDeclaration: ({ source }) => check(source),
      ExportNamedDeclaration: ({ source }) => check(source),
      ImportExpression: ({ source }) => check(source),
      TSImportType: ({ source, argument }) => check(source ?? argument?.literal ?? argument),
    }
  },
}

export default { meta: { name: "rooms" }, rules: { order } }
