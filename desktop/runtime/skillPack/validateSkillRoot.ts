import { realpath, stat } from "node:fs/promises"
import { join } from "node:path"
import { isInside, samePath } from "../../files/paths.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { computeDazUrezidTreeSha256 } from "../trees/skillTree.ts"
import type { DazUrezidVersion } from "./dazUrezidManifestSchema.ts"

/** Proves that a skill pack is the declared one, and gives its path without links. */
export const validateSkillRoot = async (
  skillRoot: string,
  boundary: string,
  version: DazUrezidVersion,
): Promise<string> => {
  try {
    const [limit, root] = await Promise.all([realpath(boundary), realpath(skillRoot)])
    if (!samePath(limit, root) && !isInside(limit, root)) throw new Error("runtime path escapes its configured root")
    for (const path of contractPaths(version)) await requireFile(root, path)
    if ((await computeDazUrezidTreeSha256(root)) !== version.skill_tree_sha256) {
      throw new Error("runtime tree checksum does not match the manifest")
    }
    return root
  } catch (cause) {
    throw new DazUrezidAdapterError("INVALID_RUNTIME", `Invalid DAZ Urezid skill root: ${skillRoot}`, { cause })
  }
}

const contractPaths = ({ skill_entry, python_requirements, contract_surface: surface }: DazUrezidVersion) =>
  [
    skill_entry,
    python_requirements,
    surface.attribution_guard,
    surface.svg_quality_checker,
    surface.svg_to_pptx,
    surface.confirm_ui_server,
    surface.confirm_ui_doc,
    surface.pptx_to_svg,
    surface.pptx_delivery_check,
    surface.svg_authoring_view,
  ].filter((path) => path !== undefined)

const requireFile = async (root: string, path: string) => {
  if (!(await stat(join(root, path))).isFile()) throw new Error(`runtime contract path is not a file: ${path}`)
}
