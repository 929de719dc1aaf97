import { renameSync } from "node:fs"
import { lstat, mkdir, rm } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { onceReleased } from "../../files/onceReleased.ts"
import { isInside } from "../../files/paths.ts"
import { isPresent } from "../presence.ts"
import { copyDirectoryConcurrent } from "../trees/copyDirectoryConcurrent.ts"
import { removeAbandonedInstallations } from "./abandonedInstallations.ts"
import { type RuntimeComponent, VanteloRuntimeBootstrapError } from "./VanteloRuntimeBootstrapError.ts"

export interface VersionedRuntime {
  readonly component: RuntimeComponent
  readonly sourceRoot: string
  /** The version's own folder. */
  readonly targetRoot: string
  readonly expectedSha256: string
  readonly digest: (root: string) => Promise<string>
  /** Gives a new name part at every call. */
  readonly id: () => string
}

/**
 * Installs one version, or leaves it as it is when it is there and whole. A version folder appears complete or not at
 * all. One that no longer matches its digest is moved aside and kept.
 */
export const installVersionedRuntime = async (runtime: VersionedRuntime): Promise<void> => {
  const { component, sourceRoot, targetRoot, expectedSha256, digest, id } = runtime
  const parent = dirname(targetRoot)
  await mkdir(parent, { recursive: true })
  await removeAbandonedInstallations(parent)
  if (await isPresent(targetRoot)) {
    if (await isWhole(runtime)) return
    await quarantine(runtime)
  }
  const transient = join(parent, `.${basename(targetRoot)}.install-${id()}`)
  if (!isInside(parent, transient)) throw new Error("Runtime temporary path escapes its version root")
  try {
    await verifyTree(component, sourceRoot, expectedSha256, digest)
    await copyDirectoryConcurrent(sourceRoot, transient)
    await verifyTree(component, transient, expectedSha256, digest)
    await place(transient, runtime)
  } catch (cause) {
    if (cause instanceof VanteloRuntimeBootstrapError) throw cause
    const message = `Failed to install bundled ${component} runtime`
    throw new VanteloRuntimeBootstrapError("RUNTIME_INSTALL_FAILED", message, { component, cause })
  } finally {
    await rm(transient, { recursive: true, force: true })
  }
}

/** Proves a tree by its digest. */
export const verifyTree = async (
  component: RuntimeComponent,
  root: string,
  expectedSha256: string,
  digest: (root: string) => Promise<string>,
): Promise<void> => {
  try {
    if (!(await lstat(root)).isDirectory()) throw new Error("runtime root is not a directory")
    if ((await digest(root)) !== expectedSha256) throw new Error("runtime tree checksum does not match")
  } catch (cause) {
    const message = `Invalid ${component} runtime tree`
    throw new VanteloRuntimeBootstrapError("INVALID_BUNDLED_RUNTIME", message, { component, cause })
  }
}

const isWhole = ({ component, targetRoot, expectedSha256, digest }: VersionedRuntime) =>
  verifyTree(component, targetRoot, expectedSha256, digest).then(
    () => true,
    () => false,
  )

const quarantine = async ({ component, targetRoot, id }: VersionedRuntime) => {
  try {
    const aside = `${targetRoot}.corrupt-${id()}`
    onceReleased(() => renameSync(targetRoot, aside))
  } catch (cause) {
    // Another installation has moved it aside.
    if (!(await isPresent(targetRoot))) return
    const message = `Installed ${component} runtime failed integrity verification and could not be quarantined`
    throw new VanteloRuntimeBootstrapError("CORRUPT_INSTALLED_RUNTIME", message, { component, cause })
  }
}

/** Another installation may have been faster: then its folder counts, if it is whole. */
const place = async (transient: string, { component, targetRoot, expectedSha256, digest }: VersionedRuntime) => {
  try {
    onceReleased(() => renameSync(transient, targetRoot))
  } catch (failure) {
    if (!(await isPresent(targetRoot))) throw failure
    await verifyTree(component, targetRoot, expectedSha256, digest)
  }
}
