/** The user's desktop around the application. */
export interface Desktop {
  /** Opens an address with the program that the user has chosen for it. Check the address first: any scheme goes. */
  openUrl(url: string): Promise<void>
  /** Opens a file or folder with its default program. Answers what went wrong, empty on success. */
  openPath(path: string): Promise<string>
  /** Shows a file in the file manager, selected in its folder. */
  reveal(path: string): Promise<void>
  /** The clipboard's image, or undefined when it holds none. */
  readClipboardImage(): Promise<ClipboardImage | undefined>
  /** Whether the system prefers dark colours. Known from the start on. */
  prefersDark(): boolean
  /**
   * Makes this the application's native menu. False where windows have no such menu: there the pages draw it from the
   * same data.
   */
  setApplicationMenu(menu: readonly MenuItem[]): boolean
}

export interface ClipboardImage {
  /** A PNG file. */
  readonly png: Uint8Array
  readonly width: number
  readonly height: number
}

export type MenuItem =
  | { readonly type: "separator" }
  | {
      readonly type: "item"
      readonly label?: string | undefined
      /** A standard entry of the system, such as "about", "quit" or "windowMenu". */
      readonly role?: string | undefined
      readonly accelerator?: string | undefined
      readonly enabled?: boolean | undefined
      readonly click?: (() => void) | undefined
      readonly items?: readonly MenuItem[] | undefined
    }
