import { expect, it } from "vitest"
import sprite from "./file-icons.svg?raw"
import { chooseIconName, toOpenVariant } from "./chooseIconName.ts"
import { ICON_MAPS } from "./fileIconMaps.ts"

it.each([
  ["README.md", "Readme"],
  ["LICENSE", "Certificate"],
  ["LICENSE.md", "Markdown"],
  ["C:\\proj\\App.TSX", "React_ts"],
  ["src/index.d.ts", "TypescriptDef"],
  ["foo.spec.jsx", "TestJsx"],
  ["archive.tar.gz", "Zip"],
  ["ts", "Typescript"],
  [".env.local", "Tune"],
  [".env.staging", "Document"],
  ["Dockerfile.prod", "Document"],
  ["notes.", "Document"],
  ["constructor", "Document"],
  ["//", "Document"],
])("the file %s bears %s", (path, icon) => {
  expect(chooseIconName(path, "file")).toBe(icon)
})

it.each([
  ["src/", "FolderSrc", "FolderSrcOpen"],
  ["git", "FolderGit", "FolderGitOpen"],
  ["tests", "FolderTest", "FolderTestOpen"],
  ["_src", "Folder", "FolderOpen"],
  ["", "Folder", "FolderOpen"],
])("the folder %j bears %s, and %s when it is open", (path, closed, open) => {
  expect([chooseIconName(path, "directory"), chooseIconName(path, "directory", true)]).toEqual([closed, open])
})

it("has a drawing for every name, once", () => {
  const drawn = Array.from(sprite.matchAll(/<symbol id="(\w+)"/g), ([, name]) => name)
  const { fileNames, fileExtensions, folderNames, defaults } = ICON_MAPS
  const folders = [...folderNames.values(), defaults.folder]
  const wanted = new Set([...fileNames.values(), ...fileExtensions.values(), ...folders, ...folders.map(toOpenVariant)])
  expect(drawn.toSorted()).toEqual([...wanted].toSorted())
})
