/**
 * Packages of the registry, installed while the engine runs: plugins, model providers, language servers, formatters. Each
 * spec has a directory of its own in the cache and stays as it was first installed.
 */
import { Context, Effect, Layer, Schema } from "effect"
import { join } from "node:path"
import * as EffectFlock from "../foundation/lock/EffectFlock.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Global from "../foundation/environment/Global.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { makeRuntime } from "../foundation/makeRuntime.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { entryPointOf } from "./entryPointOf.ts"
import { chooseExecutable, dependencyNames, lockedNames } from "./Manifest.ts"
import * as PackageTree from "./PackageTree.ts"
import { parsePackageSpec } from "./parsePackageSpec.ts"

export class NpmInstallFailedError extends Schema.TaggedError<NpmInstallFailedError>()("NpmInstallFailedError", {
  add: Schema.optionalKey(Schema.Array(Schema.String)),
  dir: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  override get message() {
    const reason = this.cause === undefined ? "the package isn't there afterwards" : errorMessage(this.cause)
    return `Failed to install ${this.add?.join(", ") || "dependencies"} in ${this.dir}: ${reason}`
  }
}

type Failure = NpmInstallFailedError | EffectFlock.LockTimeoutError | EffectFlock.LockCompromisedError

export interface Installed {
  readonly directory: string
  /** The address to import, when the package is made for that. */
  readonly entrypoint: string | undefined
}

export interface Additions {
  readonly add?: ReadonlyArray<{ readonly name: string; readonly version?: string }>
}

export interface Interface {
  /** Asks the registry only the first time. */
  readonly add: (spec: string) => Effect.Effect<Installed, Failure>
  /** Installs what the directory's manifest names, and these, unless its lock file knows all the names. */
  readonly install: (directory: string, input?: Additions) => Effect.Effect<void, Failure>
  /** The path of an executable, for which the package is installed if need be. Nothing when that fails. */
  readonly which: (pkg: string, bin?: string) => Effect.Effect<string | undefined>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Npm") {}

const isForbidden = (character: string) => character < " " || '<>:"|?*'.includes(character)

/** The name of a spec's directory. Slashes stay: the packages of a scope lie together. */
export const sanitize = (spec: string, platform: NodeJS.Platform = process.platform): string =>
  platform === "win32" ? [...spec].map((character) => (isForbidden(character) ? "_" : character)).join("") : spec

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const fs = yield* FSUtil.Service
    const locks = yield* EffectFlock.Service
    const packages = join((yield* Global.Service).cache, "packages")

    /** A spec with ".." in it could lead anywhere. */
    const treeFor = (spec: string) => {
      const tree = join(packages, sanitize(spec))
      const inside = tree !== packages && FSUtil.contains(packages, tree)
      const cause = new Error("the name leads out of the package cache")
      return inside ? Effect.succeed(tree) : Effect.fail(new NpmInstallFailedError({ add: [spec], dir: tree, cause }))
    }

    /** Keeps the lock until the caller's scope closes. */
    const reify = Effect.fn("Npm.reify")(function* (dir: string, add: ReadonlyArray<string>) {
      yield* Effect.annotateCurrentSpan({ dir, add })
      yield* locks.acquire(`npm-install:${dir}`)
      // A builder that was left alone would go on without the lock.
      return yield* Effect.uninterruptible(
        Effect.tryPromise({
          try: () => PackageTree.build(dir, add),
          catch: (cause) => new NpmInstallFailedError({ add, dir, cause }),
        }),
      )
    })

    const resultFor = (tree: string, found: PackageTree.Package): Installed => ({
      directory: found.directory,
      entrypoint: entryPointOf(tree, found),
    })

    const add = Effect.fn("Npm.add")(function* (spec: string) {
      const tree = yield* treeFor(spec)
      const { name, subSpec } = parsePackageSpec(spec) ?? {}
      const expected = PackageTree.packageIn(tree, name ?? subSpec?.name ?? spec)
      if (yield* Effect.promise(() => PackageTree.holds(tree, expected.directory))) return resultFor(tree, expected)
      const installed = yield* reify(tree, [spec])
      const result = resultFor(tree, installed ?? expected)
      if (!installed && !result.entrypoint) return yield* new NpmInstallFailedError({ add: [spec], dir: tree })
      return result
    }, Effect.scoped)

    const readManifest = (path: string) => Effect.orElseSucceed(fs.readJson(path), () => undefined)

    const hasNoPackages = Effect.fn("Npm.checkNodeModules")((dir: string) =>
      Effect.promise(async () => !(await PackageTree.holds(dir, join(dir, "node_modules")))),
    )

    const lacksPackages = Effect.fn("Npm.checkDirty")(function* (dir: string, added: ReadonlyArray<string>) {
      const declared = dependencyNames(yield* readManifest(join(dir, "package.json")))
      const locked = lockedNames(yield* readManifest(join(dir, "package-lock.json")))
      return [...declared, ...added].some((name) => !locked.includes(name))
    })

    const install = Effect.fn("Npm.install")(function* (dir: string, { add = [] }: Additions = {}) {
      const isWritable = yield* Effect.isSuccess(fs.access(dir, { writable: true }))
      if (!isWritable) return
      const names = add.map(({ name }) => name)
      if (!(yield* hasNoPackages(dir)) && !(yield* lacksPackages(dir, names))) return
      yield* reify(
        dir,
        add.map(({ name, version }) => (version ? `${name}@${version}` : name)),
      )
    }, Effect.scoped)

    /** What a package needs has executables too, so that several can be there. */
    const choose = Effect.fnUntraced(function* (tree: string, pkg: string, bin?: string) {
      const folder = join(tree, "node_modules", ".bin")
      const names = yield* Effect.orElseSucceed(fs.readDirectory(folder), () => [])
      const manifest = yield* readManifest(join(PackageTree.packageIn(tree, pkg).directory, "package.json"))
      const name = chooseExecutable(pkg, { names, manifest, wanted: bin })
      return name && join(folder, name)
    })

    const which = Effect.fn("Npm.which")(
      function* (pkg: string, bin?: string) {
        const tree = yield* treeFor(pkg)
        const present = yield* choose(tree, pkg, bin)
        if (present) return present
        yield* Effect.ignore(fs.remove(join(tree, "package-lock.json")))
        yield* add(pkg)
        return yield* choose(tree, pkg, bin)
      },
      Effect.orElseSucceed(() => undefined),
    )

    return Service.of({ add, install, which })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [FSUtil.node, Global.node, EffectFlock.node] })

export const use = serviceUse(Service)

const runtime = makeRuntime(Service, LayerNode.compile(node))

/** The same operations for code outside effects. */
export const add = (spec: string) => runtime.runPromise((npm) => npm.add(spec))
export const install = (directory: string, input?: Additions) =>
  runtime.runPromise((npm) => npm.install(directory, input))
export const which = (pkg: string, bin?: string) => runtime.runPromise((npm) => npm.which(pkg, bin))
