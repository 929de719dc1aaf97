import type { Files } from "../../testing/temporaryFolder.ts"

/** A pack with all files that the application relies on, and nothing in them. */
export const skillPackFiles = (folder: string): Files =>
  Object.fromEntries(
    [
      "SKILL.md",
      "requirements.txt",
      "scripts/attribution_guard.py",
      "scripts/svg_quality_checker.py",
      "scripts/svg_to_pptx.py",
      "scripts/pptx_to_svg.py",
      "scripts/pptx_delivery_check.py",
      "scripts/svg_authoring_view.py",
      "scripts/confirm_ui/server.py",
      "scripts/docs/confirm_ui.md",
    ].map((file) => [`${folder}/${file}`, ""]),
  )
