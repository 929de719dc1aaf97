/** What happens when a directory is opened: its configuration, its plugins, and then every service that has to begin. */
import { Cause, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as Vcs from "../git/Vcs.ts"
import * as Format from "../lsp/Format.ts"
import * as LSP from "../lsp/LSP.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as InstanceBootstrap from "../project/InstanceBootstrap.ts"
import * as Project from "../project/Project.ts"
import * as Snapshot from "../project/snapshot/Snapshot.ts"
import * as ShareNext from "../share/ShareNext.ts"
import * as LocationStart from "./LocationStart.ts"

/**
 * The services are taken once, when the layer is built, while run is used for each directory that
 * opens. The directory therefore comes from the instance around the call, not from this closure.
 */
export const layer = Layer.effect(
  InstanceBootstrap.Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const plugins = yield* Plugin.Service
    // A new entry also needs an init and its node in the deps below.
    const beginners = [
      yield* LSP.Service,
      yield* Format.Service,
      yield* Vcs.Service,
      yield* Snapshot.Service,
      yield* Project.Service,
      yield* ShareNext.Service,
      yield* LocationStart.Service,
    ]

    /** A directory without one of them is still of use. */
    const begin = ({ init }: (typeof beginners)[number]) =>
      Effect.catchCause(init(), (cause) =>
        Effect.logWarning("init failed", { cause: errorMessage(Cause.squash(cause)) }),
      )

    return InstanceBootstrap.Service.of({
      run: Effect.fn("InstanceBootstrap")(function* () {
        yield* Effect.logInfo("bootstrapping", { directory: yield* InstanceState.directory })
        // Nothing catches a failure here, so a directory with an unreadable configuration doesn't
        // open. Reading it first also means that no plugin or service starts in vain.
        yield* config.get()
        // Plugins are through with their init before any of the services begins.
        yield* plugins.init()
        // begin turns each failure into a warning. Otherwise one failing init would interrupt the
        // others: if Vcs dies, the remaining six still finish.
        yield* Effect.forEach(beginners, begin, { concurrency: "unbounded", discard: true }).pipe(
          Effect.withSpan("InstanceBootstrap.init"),
        )
      }),
    })
  }),
)

export const node = makeGlobalNode({
  service: InstanceBootstrap.Service,
  layer,
  deps: [
    Config.node,
    Plugin.node,
    LSP.node,
    Format.node,
    Vcs.node,
    Snapshot.node,
    Project.node,
    ShareNext.node,
    LocationStart.node,
  ],
})
