/**
 * Opens Vantelo as somebody does who has just cloned it, and closes its window once it shows a page. This file is plain
 * JavaScript because any Node from 18 on may be the one that reads it.
 */
import { execFileSync, spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { cpSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { homedir, tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as pause } from "node:timers/promises"
import { fileURLToPath } from "node:url"

/** For everything, the installation of the packages included. */
const patience = 15 * 60_000

/** The application saves what is unsaved, and ends what it has started. */
const timeToEnd = 30_000

/** The window may be closed a moment before that is known here. */
const timeToTell = 5_000

const folder = mkdtempSync(join(tmpdir(), "vantelo-start-"))
const clone = join(folder, "vantelo")
const home = join(folder, "home")

const environment = {
  ...process.env,
  HOME: home,
  XDG_CONFIG_HOME: join(home, ".config"),
  XDG_CACHE_HOME: join(home, ".cache"),
  XDG_DATA_HOME: join(home, ".local", "share"),
  XDG_STATE_HOME: join(home, ".local", "state"),
  // A registry of the machine's own stays known, and what was downloaded once isn't downloaded again.
  npm_config_userconfig: process.env.npm_config_userconfig ?? join(homedir(), ".npmrc"),
  npm_config_cache: process.env.npm_config_cache ?? join(homedir(), ".npm"),
  VANTELO_HEADLESS: "1",
  VANTELO_DEBUGGING_PORT: "0",
}

const cloneSources = () => {
  // The checkout may be another user's, which git would refuse to read.
  const settings = join(folder, "gitconfig")
  writeFileSync(settings, "[safe]\n\tdirectory = *\n")
  const sources = fileURLToPath(new URL("..", import.meta.url))
  const options = { env: { ...process.env, GIT_CONFIG_GLOBAL: settings }, stdio: ["ignore", "inherit", "inherit"] }
  const hasGit = spawnSync("git", ["-C", sources, "rev-parse"], { ...options, stdio: "ignore" }).status === 0
  if (hasGit) execFileSync("git", ["clone", "--quiet", sources, clone], options)
  // A machine that `npm start` has yet to bring git to has built nothing here either.
  else cpSync(sources, clone, { recursive: true })
}

/** In a group of its own, so that all of it can be ended. */
const run = (program, args) =>
  spawn(program, args, { cwd: clone, env: environment, stdio: ["ignore", "inherit", "inherit"], detached: true })

const codeOf = async (child) => {
  const [code, signal] = await once(child, "exit")
  return code ?? signal
}

const failAfter = async (milliseconds, complaint) => {
  await pause(milliseconds, undefined, { ref: false })
  throw new Error(complaint)
}

/** Who ends the first start in the middle of its installation has to get another. */
const killFirstStart = async () => {
  const first = run("npm", ["start"])
  await pause(3_000)
  process.kill(-first.pid, "SIGKILL")
  await codeOf(first)
}

/** Resolves once the window has shown its page, and was closed. */
const closeWindow = async () => {
  while (!existsSync(join(clone, "node_modules", ".installed-from"))) await pause(200, undefined, { ref: false })
  const code = await codeOf(run(join(clone, "node_modules/node/bin/node"), [join(clone, ".ci/closeFirstWindow.ts")]))
  if (code !== 0) throw new Error("no window has shown a page")
}

/** The application ends by itself with its last window. */
const openAndClose = async () => {
  const ended = codeOf(run("npm", ["start"]))
  const closed = closeWindow()
  const code = await Promise.race([
    ended,
    closed.then(() => failAfter(timeToEnd, "it still ran after its window was closed")),
    failAfter(patience, "it took too long"),
  ])
  const wasShown = await Promise.race([closed.then(() => true), pause(timeToTell, false)])
  if (!wasShown) throw new Error(`it ended with ${code} before its window showed a page`)
  if (code !== 0) throw new Error(`it ended with ${code} after its window was closed`)
}

/** All that was started here has this home in its environment, whatever group it belongs to. */
const isOwn = (id) => {
  try {
    return readFileSync(`/proc/${id}/environ`, "latin1").split("\0").includes(`HOME=${home}`)
  } catch {
    return false
  }
}

const ownProcesses = () =>
  existsSync("/proc") ? readdirSync("/proc").filter((id) => /^\d+$/.test(id) && isOwn(id)) : []

const endAll = async () => {
  for (let left = ownProcesses(); left.length > 0; left = ownProcesses()) {
    for (const id of left) {
      try {
        process.kill(Number(id), "SIGKILL")
      } catch {
        // It went by itself.
      }
    }
    await pause(100)
  }
}

/** What the application has told its logs, which says more than the screen. */
const lastWords = () =>
  readdirSync(home, { recursive: true })
    .filter((name) => /logs.*(main|window|renderer|server)\.log$/.test(name))
    .map((name) => `${name}:\n${readFileSync(join(home, name), "utf8").slice(-4_000)}`)
    .join("\n")

const cleanUp = async () => {
  await endAll()
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
}

for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"])
  process.once(signal, () => void cleanUp().then(() => process.exit(1)))

try {
  mkdirSync(home)
  cloneSources()
  await killFirstStart()
  await openAndClose()
  console.log("✓ npm start in a fresh clone")
} catch (error) {
  console.error(`${lastWords()}\n✗ npm start failed in a fresh clone: ${error.message}`)
  process.exitCode = 1
} finally {
  await cleanUp()
}
