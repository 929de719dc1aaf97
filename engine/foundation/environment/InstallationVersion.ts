import manifest from "../../package.json" with { type: "json" }

/** The engine's version, fixed when it is built. */
export const InstallationVersion: string = manifest.version

/** Where this build comes from: "latest" for released ones, "local" when it runs from its sources. */
export const InstallationChannel: string = "local"
