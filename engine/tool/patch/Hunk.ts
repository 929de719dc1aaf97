/** One place of a file that a patch changes, found by what stands there. */
export interface Chunk {
  /** What the patch says, each line after a space (it stays), "-" or "+". An empty line may have none. */
  readonly lines: ReadonlyArray<string>
  /** A line that stands somewhere before. */
  readonly change_context?: string
  /** The last line is the file's last one. */
  readonly is_end_of_file?: true
}

/** What a patch does to one file. */
export type Hunk =
  | { readonly type: "add"; readonly path: string; readonly contents: string }
  | { readonly type: "delete"; readonly path: string }
  | {
      readonly type: "update"
      readonly path: string
      /** Where the file goes. */
      readonly move_path?: string
      readonly chunks: ReadonlyArray<Chunk>
    }

const textsOf = (lines: ReadonlyArray<string>, left: string) =>
  lines.filter((line) => !line.startsWith(left)).map((line) => line.slice(1))

export const oldLines = ({ lines }: Pick<Chunk, "lines">): ReadonlyArray<string> => textsOf(lines, "+")
export const newLines = ({ lines }: Pick<Chunk, "lines">): ReadonlyArray<string> => textsOf(lines, "-")
