/** A system that the application is packaged for, in Node's words. */
export interface Target {
  readonly platform: "linux" | "win32" | "darwin"
  readonly arch: "x64" | "arm64"
}

export const nameOf = ({ platform, arch }: Target): string => `${platform}-${arch}`
