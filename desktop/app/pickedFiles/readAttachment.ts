import { open } from "node:fs/promises"
import { nativeT } from "../../shell/texts/nativeT.ts"

const mebibyte = 2 ** 20

/** How much a page may read of the files that the user chose together. */
export const MAX_ATTACHMENT_BYTES = 20 * mebibyte

export const sizeLimitError = () =>
  new Error(nativeT("desktop.picker.error.sizeLimit", { limit: MAX_ATTACHMENT_BYTES / mebibyte }))

export const assertAttachmentBudget = (files: readonly { readonly size: number }[]): void => {
  if (files.reduce((sum, { size }) => sum + size, 0) > MAX_ATTACHMENT_BYTES) throw sizeLimitError()
}

export type ReadAttachment = (path: string, maxBytes?: number) => Promise<Uint8Array>

/** The content of a file, which may shrink while it is read. */
export const readAttachment: ReadAttachment = async (path, maxBytes = MAX_ATTACHMENT_BYTES) => {
  await using file = await open(path)
  const { size } = await file.stat()
  if (size > maxBytes) throw sizeLimitError()
  const content = new Uint8Array(size)
  let end = 0
  for (let count = -1; end < size && count !== 0; end += count) {
    const { bytesRead } = await file.read(content, end, size - end, end)
    count = bytesRead
  }
  return content.subarray(0, end)
}
