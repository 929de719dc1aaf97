import { describe, expect, it } from "vitest"
import { skillPackFiles } from "../testing/skillPackFiles.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { type DazUrezidManifest, dazUrezidManifestSchema } from "./dazUrezidManifestSchema.ts"
import { describeSkillPack } from "./describeSkillPack.ts"

const example = async () => {
  using folder = temporaryFolder(skillPackFiles("pack"))
  const { manifest } = await describeSkillPack(`${folder.path}/pack`)
  return dazUrezidManifestSchema.parse(manifest)
}

type Version = DazUrezidManifest["versions"][string]

const withVersion = (change: (version: Version) => object) => (manifest: DazUrezidManifest) => {
  const version = manifest.versions["6.4.0"]
  return { ...manifest, versions: { "6.4.0": version && { ...version, ...change(version) } } }
}
const withSurface = (fields: object) =>
  withVersion(({ contract_surface: surface }) => ({ contract_surface: { ...surface, ...fields } }))

describe("the manifest schema", () => {
  it("drops what is for readers only", async () => {
    const manifest = await example()
    expect(Object.keys(manifest)).toEqual([
      "name",
      "default_version",
      "repo",
      "license_file",
      "required_subpath",
      "install_root",
      "bundled_root",
      "versions",
    ])
    expect(manifest.versions["6.4.0"]).not.toHaveProperty("released")
    expect(manifest.versions["6.4.0"]?.contract_surface).not.toHaveProperty("confirm_ui_pkg")
  })

  it.each<[string, (manifest: DazUrezidManifest) => object, string, string]>([
    [
      "a default version that isn't declared",
      (manifest) => ({ ...manifest, default_version: "6.5.0" }),
      "default_version",
      "default_version must identify a declared runtime",
    ],
    [
      "the same capability twice",
      withVersion(() => ({ capabilities: ["create-template", "create-template"] })),
      "versions.6.4.0.capabilities",
      "capabilities must be unique",
    ],
    [
      "native edits without their scripts",
      withSurface({ pptx_to_svg: undefined }),
      "versions.6.4.0.contract_surface.pptx_to_svg",
      "pptx_to_svg is required for Edit Native PPTX",
    ],
    ...["/scripts/x.py", "scripts/../../x.py", "scripts\\..\\x.py"].map(
      (path): [string, (manifest: DazUrezidManifest) => object, string, string] => [
        `the path ${path}`,
        withSurface({ svg_to_pptx: path }),
        "versions.6.4.0.contract_surface.svg_to_pptx",
        "path must stay relative",
      ],
    ),
    [
      "endpoints in another order",
      withSurface({ confirm_ui_endpoints: ["/api/confirm", "/api/recommendations", "/api/health", "/api/shutdown"] }),
      "versions.6.4.0.contract_surface.confirm_ui_endpoints.0",
      "/api/recommendations",
    ],
    ["a commit in capitals", withVersion(() => ({ commit: "A".repeat(40) })), "versions.6.4.0.commit", ""],
  ])("refuses %s", async (_what, change, path, message) => {
    const { error } = dazUrezidManifestSchema.safeParse(change(await example()))
    expect(error?.issues[0]).toMatchObject({ message: expect.stringContaining(message) })
    expect(error?.issues[0]?.path.join(".")).toBe(path)
  })
})
