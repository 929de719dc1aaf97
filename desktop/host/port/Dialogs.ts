import type { HostWindow } from "./HostWindow.ts"

/** Questions to the user in the system's own dialogs. Each belongs to a window, or to none. */
export interface Dialogs {
  /** The chosen paths, or undefined when cancelled. */
  openFiles(window: HostWindow | undefined, options: OpenFilesOptions): Promise<readonly string[] | undefined>
  openFolders(window: HostWindow | undefined, options: OpenFoldersOptions): Promise<readonly string[] | undefined>
  /** The chosen path, or undefined when cancelled. The user has agreed if a file is there already. */
  saveFile(window: HostWindow | undefined, options: SaveFileOptions): Promise<string | undefined>
  /** The position of the pressed button. Closing the box counts as `cancelId`. */
  message(window: HostWindow | undefined, options: MessageOptions): Promise<number>
}

export interface FileFilter {
  readonly name: string
  /** Without the dot: "pptx". */
  readonly extensions: readonly string[]
}

export interface OpenFoldersOptions {
  readonly title: string
  readonly defaultPath?: string | undefined
  readonly multiple?: boolean | undefined
}

export interface OpenFilesOptions extends OpenFoldersOptions {
  readonly filters?: readonly FileFilter[] | undefined
}

export interface SaveFileOptions {
  readonly title: string
  /** A folder, or a file name that the user may keep. */
  readonly defaultPath?: string | undefined
  readonly filters?: readonly FileFilter[] | undefined
}

export interface MessageOptions {
  readonly type: "info" | "warning" | "error"
  readonly title?: string | undefined
  readonly message: string
  readonly detail?: string | undefined
  readonly buttons: readonly string[]
  readonly defaultId?: number | undefined
  readonly cancelId?: number | undefined
}
