/*
 * Tests how the templates chosen for a project are copied into it. place builds a temporary folder
 * with a skill pack, the user's own workspace and a project, and returns helpers that write a
 * selection or a template binding, run the installation and list or read the result. A test
 * selects or binds first, then installs, since install gets its choices from the project's files.
 * The first group covers what arrives, the second that a refused or failed installation leaves the
 * project's files as they were, and the last table where the note of origin goes in a design.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { exampleBinding, exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { someDigest, someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { type Files, temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { installedSpec } from "./installedSpec.ts"
import { installTemplateWorkspace } from "./installTemplateWorkspace.ts"

/** A skill pack, workspaces of the user, and a project with what the test says about its templates. */
const place = (files: Files) => {
  const folder = temporaryFolder({ "project/templates/.keep": "", "pack/SKILL.md": "", ...files })
  const at = (path: string) => join(folder.path, path)
  return {
    at,
    install: () => installTemplateWorkspace({ projectPath: at("project"), skillRoot: at("pack") }),
    // The second default root is not created by the tests here, so an offered workspace that is
    // gone must not disturb the choice of another.
    select: (selections: readonly object[], explicit_workspace_roots: unknown = [at("ours"), at("deleted")]) =>
      writeFiles(at("project/confirm_ui"), {
        "template_options.json": JSON.stringify({ explicit_workspace_roots }),
        "template_selection.json": JSON.stringify({
          schema_version: 1,
          phase: "template",
          status: "confirmed",
          mode: selections.length > 0 ? "templates" : "free_design",
          selections,
          options_sha256: someDigest,
          selection_sha256: someDigest,
          confirmed_at: someTime,
        }),
      }),
    // Writes no selection: the project then has the template it was created with and no answer
    // from the user.
    bind: () =>
      writeFiles(at("project"), {
        "project.json": JSON.stringify({ ...exampleProject, projectPath: at("project"), template: exampleBinding }),
      }),
    library: (kind: string, id: string) => ({
      source: "library",
      kind,
      id,
      workspace_root: at(`pack/templates/${kind}s/${id}`),
    }),
    ours: (kind: string) => ({ source: "explicit", kind, workspace_root: at("ours") }),
    // Leaves out .keep and whatever lies under a cache folder, so that the lists hold installed
    // files. Paths are cut to start below the project, as in templates/01_cover.svg.
    installed: () =>
      ["templates", "images", "icons"]
        .filter((name) => existsSync(at(`project/${name}`)))
        .flatMap((name) =>
          readdirSync(at(`project/${name}`), { recursive: true, withFileTypes: true })
            .filter((entry) => entry.isFile() && entry.name !== ".keep" && !entry.parentPath.includes("cache"))
            .map((entry) => join(entry.parentPath, entry.name).slice(at("project/").length)),
        )
        .toSorted(),
    read: (path: string) => readFileSync(at(`project/${path}`), "utf8"),
    [Symbol.dispose]: folder[Symbol.dispose],
  }
}

/**
 * The id is quoted and followed by a space, and must still be read as sea.
 */
const brand = {
  "pack/templates/brands/sea/templates/design_spec.md": "---\nkind: brand\nbrand_id: 'sea' \n---\n# Sea\nBlue",
  "pack/templates/brands/sea/templates/01_cover.svg": "<svg/>",
  "pack/templates/brands/sea/images/logo.png": "sea",
}
/**
 * One workspace with two kinds of design. A selection of layout must leave the deck's design and
 * the exports folder behind.
 */
const ours = {
  "ours/templates/design_spec.layout.wide.md": "Wide",
  "ours/templates/design_spec.deck.full.md": "Full",
  "ours/templates/pages/02_content.svg": "<svg/>",
  "ours/templates/exports/old.pptx": "",
  "ours/icons/star.svg": "<svg/>",
}

describe("the templates of a project", () => {
  it("bring their designs and pictures, and those for the layout their pages", async () => {
    using project = place({ ...brand, ...ours })
    project.select([project.library("brand", "sea"), project.ours("layout")])
    expect(await project.install()).toBe("installed")
    // No 01_cover.svg from the brand: the pages come from the layout.
    const files = [
      "icons/star.svg",
      "images/logo.png",
      "templates/design_spec.brand.sea.md",
      "templates/design_spec.layout.wide.md",
      "templates/pages/02_content.svg",
    ]
    expect(project.installed()).toEqual(files)
    expect(project.read("templates/design_spec.brand.sea.md")).toContain(
      "# Sea\n\n> **Installed from**: `templates/brands/sea (library)`\nBlue",
    )
    expect(project.read("templates/design_spec.layout.wide.md")).toBe(
      "\n> **Installed from**: `../ours (explicit)`\nWide",
    )
    // Run again, the installation meets its own files; those with the same content are reused and
    // do not count as in the way.
    expect(await project.install()).toBe("installed")
    expect(project.installed()).toEqual(files)
  })

  it("bring nothing to which their links lead", async () => {
    using project = place({ ...ours, "private/key.png": "" })
    // One link stands for a whole folder, the other for a single file; key.png may arrive through
    // neither.
    symlinkSync(project.at("private"), project.at("ours/images"))
    symlinkSync(project.at("private/key.png"), project.at("ours/icons/key.png"))
    project.select([project.ours("layout")])
    await project.install()
    expect(project.installed().filter((path) => path.includes("key"))).toEqual([])
  })

  it("come from the layout when there is a deck as well", async () => {
    using project = place({
      ...ours,
      "pack/templates/decks/plain/templates/design_spec.md": "---\nid: plain\n---",
      "pack/templates/decks/plain/templates/01_cover.svg": "",
      "pack/templates/decks/plain/images/a.png": "",
    })
    // The deck is selected first, so the layout's precedence for pages does not come from the
    // order.
    project.select([project.library("deck", "plain"), project.ours("layout")])
    await project.install()
    expect(project.installed()).toContain("images/a.png")
    expect(project.installed()).not.toContain("templates/01_cover.svg")
  })

  it("are none when the user designs freely", async () => {
    using project = place({})
    project.select([])
    expect(await project.install()).toBe("free-design")
    writeFiles(project.at("project"), {
      "project.json": JSON.stringify({ ...exampleProject, projectPath: project.at("project") }),
    })
    expect(await project.install()).toBe("free-design")
  })

  it("are those that it was created with if nobody was asked", async () => {
    // The helper installed leaves this folder out because its path contains cache, so the list
    // below holds the copies alone.
    const copy = "project/templates/cache/selected-workspace"
    using project = place({
      [`${copy}/templates/design_spec.md`]: "---\ndeck_id: plain\n---\n",
      [`${copy}/templates/01_cover.svg`]: "<svg/>",
    })
    project.bind()
    expect(await project.install()).toBe("installed")
    const files = project.installed()
    // The bare design_spec.md gets its kind and id into its name, here deck and plain.
    expect(files).toEqual([
      "templates/.installed-template.json",
      "templates/01_cover.svg",
      "templates/design_spec.deck.plain.md",
    ])
    // From here on the pages belong to the project.
    writeFiles(project.at("project"), { "templates/01_cover.svg": "<svg>mine</svg>" })
    // Compared with the snapshot, the changed page would be a conflict; the second run must
    // neither fail nor restore it.
    expect(await project.install()).toBe("installed")
    expect(project.read("templates/01_cover.svg")).toBe("<svg>mine</svg>")
  })

  it("appear even if a process was ended while it copied them", async () => {
    using project = place(ours)
    // Built like the names of drafts, with a process id above those that Linux gives out, so that
    // it counts as left by an ended process.
    const abandoned = "templates/.template-999999999-3f0b1c52-0a51-4b61-9d0f-0f1f6a1f7c11.tmp"
    writeFiles(project.at("project"), { [abandoned]: "ha" })
    project.select([project.ours("layout")])
    await project.install()
    expect(project.installed()).not.toContain(abandoned)
  })
})

type Place = ReturnType<typeof place>

describe("an installation changes nothing when", () => {
  // A row holds the name, the files, the step that prepares the project, and a part of the
  // expected message. Some messages stop at the colon because a path in the temporary folder
  // follows.
  it.each<[string, Files, (project: Place) => void, string]>([
    [
      "a file with another content is in the way",
      { ...ours, "project/icons/star.svg": "<SVG/>" },
      (project) => project.select([project.ours("layout")]),
      "Template installation destination already exists: ",
    ],
    [
      "two templates bring the same file",
      { ...ours, ...brand, "pack/templates/brands/sea/icons/star.svg": "" },
      (project) => project.select([project.library("brand", "sea"), project.ours("layout")]),
      "Template installation maps more than one file to: ",
    ],
    [
      "a style brings pictures",
      { "ours/design_spec.md": "---\nid: calm\n---", "ours/images/a.png": "" },
      (project) => project.select([project.ours("style")]),
      "A Style-only template workspace cannot carry images or icons",
    ],
    [
      "a workspace was never offered",
      ours,
      (project) => project.select([project.ours("layout")], [project.at("pack")]),
      "Explicit template workspace was not authorized by template options",
    ],
    [
      "offers are relative",
      ours,
      (project) => project.select([project.ours("layout")], ["ours"]),
      "Template options contain an invalid explicit root",
    ],
    [
      "a library template lies elsewhere",
      ours,
      (project) => project.select([{ ...project.library("layout", "wide"), workspace_root: project.at("ours") }]),
      "Library template workspace root escapes the DAZ Urezid skill root",
    ],
    [
      "a workspace is gone",
      {},
      (project) => project.select([project.ours("layout")]),
      "Template workspace root is unavailable: ",
    ],
    [
      "a workspace has no such template",
      ours,
      (project) => project.select([project.ours("brand")]),
      "Template workspace does not expose selected kind: brand",
    ],
    [
      "a design could belong to several kinds",
      { ...ours, "ours/templates/design_spec.md": "" },
      (project) => project.select([project.ours("layout")]),
      "Template workspace mixes bare and kind-qualified Design Specs",
    ],
    [
      "an id would lead elsewhere",
      { "ours/design_spec.md": "---\nstyle_id: ../up\n---" },
      (project) => project.select([project.ours("style")]),
      "Template Design Spec has an invalid id: ../up",
    ],
    [
      "a library template says that it is another one",
      brand,
      (project) => project.select([{ ...project.library("brand", "sea"), id: "land" }]),
      "Library template id does not match its Design Spec: land",
    ],
  ])("%s", async (_what, files, prepare, message) => {
    using project = place(files)
    prepare(project)
    // Some cases start with files in the project, so the list is compared with its earlier state
    // and not with an empty one.
    const before = project.installed()
    await expect(project.install()).rejects.toThrow(message)
    expect(project.installed()).toEqual(before)
  })

  it("writing fails in the middle", async () => {
    // The brand brings logo.png as a file, this workspace as a folder. The two destinations
    // differ, so the check for duplicates passes and the clash shows up while files are created;
    // those made before it must be removed again.
    using project = place({ ...brand, ...ours, "ours/images/logo.png/small.png": "" })
    project.select([project.library("brand", "sea"), project.ours("layout")])
    await expect(project.install()).rejects.toThrow("Template installation could not be completed")
    expect(project.installed()).toEqual([])
  })

  it("the project's copy of its template leads out of it", async () => {
    using project = place(ours)
    project.bind()
    mkdirSync(project.at("project/templates/cache"))
    // The linked workspace has templates of its own; it is refused for lying outside the project.
    symlinkSync(project.at("ours"), project.at("project/templates/cache/selected-workspace"))
    await expect(project.install()).rejects.toThrow("Project template snapshot escapes the Project")
  })
})

// The star marks where the note of origin belongs. It goes below a first-level heading, otherwise
// below the front matter, whose closing line may have spaces around it, otherwise on top.
it.each([
  ["below the heading", "---\nid: a\n---\n# A\ntext", "---\nid: a\n---\n# A\n\n*\ntext"],
  ["below the front matter", "---\nid: a\n --- \n## A", "---\nid: a\n --- \n\n*\n## A"],
  ["on top", "text", "\n*\ntext"],
])("the origin of a design stands %s", (_where, spec, expected) => {
  expect(installedSpec(spec, "here")).toBe(expected.replace("*", "> **Installed from**: `here`"))
})
