import { statfs } from "node:fs/promises"

/** Whether the disk of a folder is as good as full. */
export const hasNoRoom = async (folder: string): Promise<boolean> => {
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize < 2 ** 20
  } catch {
    return false
  }
}
