import { createHash } from "node:crypto"
import { jsonText } from "../../files/replaceFile.ts"
import { scanFiles, treeDigest } from "../trees/skillTree.ts"

export const SKILL_PACK_VERSION = "6.4.0"

/** Git's way to say "no such commit", and the same for files: nothing has been released yet that could be pinned. */
const UNRELEASED_COMMIT = "0".repeat(40)
const UNRELEASED_FILE = "0".repeat(64)

export interface SkillPackDescription {
  /** The manifest that makes the application accept exactly this pack. */
  readonly manifest: object
  /** Every file with its digest, which tells two packs apart file by file. */
  readonly fileList: { readonly name: string; readonly text: string }
}

export const describeSkillPack = async (skillRoot: string): Promise<SkillPackDescription> => {
  const files = await scanFiles(skillRoot)
  const fileList = { name: `daz-urezid-${SKILL_PACK_VERSION}-files.json`, text: jsonText({ files }) }
  return {
    fileList,
    manifest: {
      name: "daz-urezid",
      description:
        "Makes native, editable PPTX files in a conversation. The application obtains it as a versioned runtime and keeps no copy of its sources among its own.",
      kind: "consumed-versioned-runtime",
      default_version: SKILL_PACK_VERSION,
      repo: "https://daz-urezid.invalid/daz-urezid.git",
      license_file: "LICENSE",
      required_subpath: "skills/daz-urezid",
      install_root: "userData/runtime/daz-urezid/<version>/skills/daz-urezid",
      bundled_root: "resources/runtime/daz-urezid",
      python_bundled_root: "resources/runtime/python",
      install_policy:
        "Only 6.4.0 is installed and used. Projects and user templates of earlier versions are not migrated. Older runtimes are removed only after 6.4.0 has passed its integrity check.",
      path_resolution:
        "The one declared runtime is looked for below userData first, then in bundled_root. Production builds ship only the default version.",
      acquisition: {
        method: "git-sparse-checkout",
        sparse_path: "skills/daz-urezid",
        note: "Only required_subpath is taken. The commit and the digests of files and tree are the primary pins; the digest of the archive is a second check for whoever takes it from there.",
      },
      versions: { [SKILL_PACK_VERSION]: versionEntry(treeDigest(files), fileList) },
    },
  }
}

const versionEntry = (treeSha256: string, fileList: SkillPackDescription["fileList"]) => ({
  tag: `v${SKILL_PACK_VERSION}`,
  commit: UNRELEASED_COMMIT,
  released: "2026-09-12",
  tarball_sha256: UNRELEASED_FILE,
  bundled: true,
  bundled_path: `resources/runtime/daz-urezid/${SKILL_PACK_VERSION}/skills/daz-urezid`,
  skill_entry: "SKILL.md",
  python_requirements: "requirements.txt",
  skill_file_manifest: fileList.name,
  skill_file_manifest_sha256: createHash("sha256").update(fileList.text).digest("hex"),
  skill_tree_sha256: treeSha256,
  python_lock: "daz-urezid-windows-x64.lock",
  python_lock_sha256: UNRELEASED_FILE,
  development_python_locks: { "macos-arm64": { path: "daz-urezid-macos-arm64.lock", sha256: UNRELEASED_FILE } },
  contract_surface: {
    attribution_guard: "scripts/attribution_guard.py",
    svg_quality_checker: "scripts/svg_quality_checker.py",
    svg_to_pptx: "scripts/svg_to_pptx.py",
    pptx_to_svg: "scripts/pptx_to_svg.py",
    pptx_delivery_check: "scripts/pptx_delivery_check.py",
    svg_authoring_view: "scripts/svg_authoring_view.py",
    pptx_intake: "scripts/pptx_intake.py",
    confirm_ui_pkg: "scripts/confirm_ui/",
    confirm_ui_server: "scripts/confirm_ui/server.py",
    confirm_ui_doc: "scripts/docs/confirm_ui.md",
    confirm_ui_files_owned:
      "The JSON files in a project's confirm_ui folder belong to the confirmation server and are bound by SHA-256.",
    confirm_ui_endpoints: ["/api/recommendations", "/api/confirm", "/api/health", "/api/shutdown"],
    confirm_ui_default_port: 5050,
    integration: "The application calls the fixed scripts of this version through versioned adapters.",
    note: "6.4.0 keeps the command lines and the confirmation API. Preflight of a single page still checks it as a first page. New tools of later releases are not offered to the agent automatically.",
  },
  capabilities: [
    "generate-pptx",
    "generate-pptx.quick",
    "generate-pptx.beautify",
    "create-template",
    "edit-native-pptx",
  ],
})
