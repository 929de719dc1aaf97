import { copyFile, mkdir } from "node:fs/promises"
import { join } from "node:path"
import { mapFiles } from "./mapFiles.ts"
import { walkTree } from "./walkTree.ts"

/** Copies a tree, with its permissions, into a folder that doesn't exist yet. */
export const copyDirectoryConcurrent = async (sourceRoot: string, destinationRoot: string): Promise<void> => {
  await mkdir(destinationRoot)
  const files: string[] = []
  for await (const { path, isFolder } of walkTree(sourceRoot, { title: "Runtime tree" })) {
    if (isFolder) await mkdir(join(destinationRoot, path))
    else files.push(path)
  }
  await mapFiles(files, (file) => copyFile(join(sourceRoot, file), join(destinationRoot, file)))
}
