/** Where this run of the application finds its presentation runtime. */
export interface PresentationRuntime {
  readonly pythonExecutable: string
  /** The skill pack is installed below it, at `runtime/daz-urezid/<version>`. */
  readonly userDataRoot: string
  /** Holds the versions of the skill pack that the application was shipped with. */
  readonly bundledDazUrezidRoot: string
  /** Both versions read "development" when a development run names none. */
  readonly pythonVersion: string
  readonly dazUrezidVersion: string
}

/** The platforms for which the runtime is packaged. */
export const isVanteloRuntimeSupportedPlatform = (platform: string, arch: string): boolean =>
  (platform === "win32" && arch === "x64") || (platform === "darwin" && arch === "arm64")
