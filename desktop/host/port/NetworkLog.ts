/** A record of the windows' network traffic, without cookies and credentials, for support. */
export interface NetworkLog {
  isRecording(): boolean
  /** The newest events win when the size is reached. */
  start(file: string, options: { readonly maxBytes: number }): Promise<void>
  /** Completes the file. Quitting does so too. */
  stop(): Promise<void>
}
