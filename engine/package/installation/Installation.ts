/**
 * How this engine was installed, whether there is a newer one, and how to get it. One that runs from its sources was never
 * installed. The names of its packages have to be registered before a build gets another channel: whoever else has them
 * could run anything on the user's computer.
 */
import { Context, Effect, Layer, Schema } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as ChildProcess from "effect/process/ChildProcess"
import { createHash } from "node:crypto"
import { join } from "node:path"
import semver from "semver"
import { InstallationChannel, InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"
import * as AppProcess from "../../foundation/process/AppProcess.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { makeLatestVersion } from "./latestVersion.ts"
import { type Method, TAP, tools, upgradeTo } from "./methods.ts"

export type { Method } from "./methods.ts"

export const Info = Schema.Struct({ version: Schema.String, latest: Schema.String }).annotate({
  identifier: "InstallationInfo",
})
export type Info = typeof Info.Type

/**
 * `message` repeats `stderr`, so whoever prints the error's message shows the reason.
 */
export class UpgradeFailedError extends Schema.TaggedError<UpgradeFailedError>()("UpgradeFailedError", {
  stderr: Schema.String,
}) {
  override get message() {
    return this.stderr
  }
}

/** A version that can't be found is a defect. */
export interface Interface {
  readonly info: () => Effect.Effect<Info>
  readonly method: () => Effect.Effect<Method>
  readonly latest: (method?: Method) => Effect.Effect<string>
  /** The new version begins with the next start. */
  readonly upgrade: (method: Method, target: string) => Effect.Effect<void, UpgradeFailedError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Installation") {}

export interface Build {
  /**
   * With "local", `method` answers "unknown" and `upgrade` refuses. For the npm registry the
   * channel is also the tag whose version is looked up.
   */
  readonly channel: string
  /**
   * Its folders hint at how the engine was installed, and it is started with `--version` after an
   * upgrade.
   */
  readonly executable: string
  /** Of the install script, which never runs without. */
  readonly script?: { readonly address: string; readonly sha256: string } | undefined
}

interface Surroundings {
  readonly cwd?: string
  readonly env?: Readonly<Record<string, string>>
  readonly stdin?: string
}

/**
 * Keeps Homebrew from updating itself along the way; `upgradeFormula` brings the tap up to date on
 * its own.
 */
const withoutUpdate = { HOMEBREW_NO_AUTO_UPDATE: "1" }

/**
 * Chocolatey's text leaves the exit code out. The others name it, as in `Upgrade failed for npm
 * (exit code 1).`
 */
const failure = (method: Method, exitCode: number) =>
  method === "choco"
    ? "not running from an elevated command shell"
    : `Upgrade failed for ${method} (exit code ${exitCode}).`

export const layerOf = ({ channel, executable, script }: Build) =>
  Layer.effect(
    Service,
    Effect.gen(function* () {
      const processes = yield* AppProcess.Service
      const client = yield* HttpClient.HttpClient

      // A program that can't be run is no failure here but exit code 1 with empty output, so
      // callers have to look at `exitCode` or at the output. The given environment is added to the
      // engine's own. Without a given stdin the program gets an empty one, so a tool that asks
      // something meets the end of its input.
      const run = ([program = "", ...args]: ReadonlyArray<string>, { stdin, ...options }: Surroundings = {}) =>
        processes.run(ChildProcess.make(program, args, { ...options, extendEnv: true }), { stdin: stdin ?? "" }).pipe(
          Effect.map(({ exitCode, stdout, stderr }) => ({ exitCode, stdout: `${stdout}`, stderr: `${stderr}` })),
          Effect.catch(({ message }) => Effect.succeed({ exitCode: 1, stdout: "", stderr: message })),
        )
      // For questions where a failed command and an empty answer mean the same: nothing found.
      const text = (command: ReadonlyArray<string>) => Effect.map(run(command), ({ stdout }) => stdout)

      // Asks brew anew each time it is run. The slash in the tap's formula matters:
      // `upgradeFormula` and the lookup of the newest version tell by it whether the tap is in
      // use.
      const findFormula = Effect.map(text(["brew", "list", "--formula", `${TAP}/tessaret`]), (found) =>
        found.includes("tessaret") ? `${TAP}/tessaret` : "tessaret",
      )
      const latestVersion = makeLatestVersion(client, channel, text, findFormula)

      const method = Effect.fn("Installation.method")(function* () {
        if (channel === "local") return "unknown"
        // `join` writes the system's own separator, so this looks for `.local/bin` or
        // `.local\bin`. Such a path settles the method before any program is run.
        const isBelow = (folder: string) => executable.includes(join(folder, "bin"))
        if (isBelow(".tessaret") || isBelow(".local")) return "curl"
        const names = Object.keys(tools) as Array<keyof typeof tools>
        const isLikely = (name: string) => executable.toLowerCase().includes(name)
        // Tools whose name occurs in the executable's path are asked first, which can spare the
        // other calls. For a path with `.bun` in it, bun comes before npm. A path with `pnpm`
        // contains `npm` too, so both move to the front and npm is still asked before pnpm.
        for (const name of [...names.filter(isLikely), ...names.filter((name) => !isLikely(name))])
          if ((yield* text(tools[name].list)).includes(tools[name].finds)) return name
        return "unknown"
      })

      const latest = Effect.fn("Installation.latest")(function* (given?: Method) {
        // A given method spares the search, which may run every tool in turn.
        return yield* latestVersion(given ?? (yield* method()))
      })

      // Gives the result of the first step that failed, or else that of the upgrade itself, so the
      // caller needs to check just one exit code.
      const upgradeFormula = Effect.gen(function* () {
        const formula = yield* findFormula
        if (formula.includes("/")) {
          const tapped = yield* run(["brew", "tap", TAP], { env: withoutUpdate })
          if (tapped.exitCode !== 0) return tapped
          const cwd = (yield* text(["brew", "--repo", TAP])).trim()
          // Without a folder for the tap there is nothing to pull, and the successful result of
          // `brew tap` is carried on. `--ff-only` makes git fail instead of merging when the local
          // copy has gone its own way.
          const pulled = cwd ? yield* run(["git", "pull", "--ff-only"], { cwd, env: withoutUpdate }) : tapped
          if (pulled.exitCode !== 0) return pulled
        }
        return yield* run(["brew", "upgrade", formula], { env: withoutUpdate })
      })

      const runScript = Effect.fnUntraced(function* (version: string) {
        // A build without a script, a failed download and a wrong digest all end in this one
        // error.
        const failed = new UpgradeFailedError({ stderr: "Upgrade failed for curl." })
        if (!script) return yield* failed
        const answer = HttpClient.filterStatusOk(client).get(script.address)
        const code = yield* Effect.mapError(
          Effect.flatMap(answer, (response) => response.text),
          () => failed,
        )
        // Compared as text, so the build has to give the digest in lowercase hex. The string that
        // was hashed is the one handed to the shell below; it isn't fetched a second time.
        if (createHash("sha256").update(code).digest("hex") !== script.sha256) return yield* failed
        // bash is taken if it prints a version; no output means that it couldn't be run.
        const shell = (yield* text(["bash", "--version"])) ? "bash" : "sh"
        return yield* run([shell], { stdin: code, env: { VERSION: version } })
      })

      return Service.of({
        method,
        latest,
        info: Effect.fn("Installation.info")(function* () {
          return { version: InstallationVersion, latest: yield* latest() }
        }),
        upgrade: Effect.fn("Installation.upgrade")(function* (way, target) {
          // Package managers also take addresses and other packages in place of a version.
          const version = semver.valid(target)
          // `valid` gives null for tags, ranges and other packages, so even `latest` is refused.
          // `v1.2.0` becomes `1.2.0`, and the commands are built from that form, not from
          // `target`.
          if (!version) return yield* new UpgradeFailedError({ stderr: `Not a version: ${target}` })
          // Empty for brew, curl, yarn and "unknown". The first two have their own steps below,
          // the other two are refused.
          const command = upgradeTo(version)[way]
          if (channel === "local" || !(command || way === "brew" || way === "curl"))
            return yield* new UpgradeFailedError({ stderr: `Unknown installation method: ${way}` })
          const { exitCode, stdout, stderr } = yield* command
            ? run(command)
            : way === "brew"
              ? upgradeFormula
              : runScript(version)
          if (exitCode !== 0) return yield* new UpgradeFailedError({ stderr: failure(way, exitCode) })
          yield* Effect.logInfo("upgraded", { method: way, target, stdout, stderr })
          // Nothing depends on the answer: the upgrade has succeeded by now, and `text` ignores
          // the exit code.
          yield* text([executable, "--version"])
        }),
      })
    }),
  )

export const layer = layerOf({ channel: InstallationChannel, executable: process.execPath })

export const node = makeGlobalNode({ service: Service, layer, deps: [AppProcess.node, httpClient] })

export const use = serviceUse(Service)
