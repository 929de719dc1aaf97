import { join } from "node:path"
import { requireAbsolute } from "../../files/paths.ts"
import { isFile } from "../presence.ts"
import { directoryDigest } from "../trees/pythonTree.ts"
import { computeDazUrezidTreeSha256 } from "../trees/skillTree.ts"
import { installationId } from "./abandonedInstallations.ts"
import { type BundledRuntimeManifest, loadBundledRuntimeManifest } from "./bundledRuntimeManifest.ts"
import { installVersionedRuntime } from "./installVersionedRuntime.ts"
import { isVanteloRuntimeSupportedPlatform, type PresentationRuntime } from "./PresentationRuntime.ts"
import { resolveDevelopmentRuntime } from "./resolveDevelopmentRuntime.ts"
import { VanteloRuntimeBootstrapError } from "./VanteloRuntimeBootstrapError.ts"

export interface BootstrapOptions {
  readonly userDataRoot: string
  readonly resourcesPath: string
  readonly packaged: boolean
  readonly platform?: string | undefined
  readonly arch?: string | undefined
  /** Read in development runs only. */
  readonly env?: NodeJS.ProcessEnv | undefined
  readonly id?: (() => string) | undefined
}

/**
 * Makes the presentation runtime ready and tells where it is. A packaged application installs what it was shipped with,
 * and proves at every start that it is still whole. Nothing comes back where there is no runtime.
 */
export const bootstrapVanteloPresentationRuntime = async (
  options: BootstrapOptions,
): Promise<PresentationRuntime | undefined> => {
  const { packaged, platform = process.platform, arch = process.arch, id = installationId } = options
  if (!packaged) return resolveDevelopmentRuntime(options)
  if (!isVanteloRuntimeSupportedPlatform(platform, arch)) return undefined

  const userDataRoot = requireAbsolute("userDataRoot", options.userDataRoot)
  const shipped = join(requireAbsolute("resourcesPath", options.resourcesPath), "runtime")
  const installed = join(userDataRoot, "runtime")
  const {
    python,
    dazUrezid,
    platform: target,
  } = await loadBundledRuntimeManifest(join(shipped, "runtime-manifest.json"))

  const pythonRoot = join(installed, "python", python.version)
  await installVersionedRuntime({
    component: "python",
    sourceRoot: join(shipped, "python"),
    targetRoot: pythonRoot,
    expectedSha256: python.treeSha256,
    digest: directoryDigest,
    id,
  })
  await installVersionedRuntime({
    component: "daz-urezid",
    sourceRoot: join(shipped, "daz-urezid", dazUrezid.version),
    targetRoot: join(installed, "daz-urezid", dazUrezid.version),
    expectedSha256: dazUrezid.treeSha256,
    digest: (root) => computeDazUrezidTreeSha256(join(root, "skills", "daz-urezid")),
    id,
  })
  return {
    pythonExecutable: await requireExecutable(join(pythonRoot, executables[target])),
    userDataRoot,
    bundledDazUrezidRoot: join(shipped, "daz-urezid"),
    pythonVersion: python.version,
    dazUrezidVersion: dazUrezid.version,
  }
}

const executables: Record<BundledRuntimeManifest["platform"], string> = {
  "macos-arm64": "bin/python3",
  "windows-x64": "python.exe",
}

const requireExecutable = async (path: string) => {
  if (await isFile(path)) return path
  throw new VanteloRuntimeBootstrapError("INVALID_BUNDLED_RUNTIME", "Bundled Python executable is missing", {
    component: "python",
  })
}
