/**
 * Types the part of `yazl` that `writeZip` uses: buffers go in, one stream comes out.
 */
declare module "yazl" {
  import type { Readable } from "node:stream"

  export class ZipFile {
    readonly outputStream: Readable
    addBuffer(bytes: Buffer, name: string, options?: { readonly mtime?: Date }): void
    end(): void
  }
}
