import manifest from "../../../runtime/manifests/daz-urezid.json" with { type: "json" }

/** Pins the skill pack that this build accepts. `dazUrezidManifestSchema` reads it. */
export const dazUrezidManifest: unknown = manifest
