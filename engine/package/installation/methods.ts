/** The ways in which the engine can have come to this computer, and what each of them needs. */

const ofNpm = "tessaret-ai"
const plain = "tessaret"
export const TAP = "quillmark/tap"

export interface Tool {
  /** Lists what the tool has installed. */
  readonly list: ReadonlyArray<string>
  readonly finds: string
}

/** In the order in which they are asked. */
export const tools = {
  npm: { list: ["npm", "list", "-g", "--depth=0"], finds: ofNpm },
  yarn: { list: ["yarn", "global", "list"], finds: ofNpm },
  pnpm: { list: ["pnpm", "list", "-g", "--depth=0"], finds: ofNpm },
  bun: { list: ["bun", "pm", "ls", "-g"], finds: ofNpm },
  brew: { list: ["brew", "list", "--formula", plain], finds: plain },
  scoop: { list: ["scoop", "list", plain], finds: plain },
  choco: { list: ["choco", "list", "--limit-output", plain], finds: plain },
} satisfies Readonly<Record<string, Tool>>

/** "curl" is the install script. */
export type Method = keyof typeof tools | "curl" | "unknown"

/** The others need more than one command, or can't be upgraded. */
export const upgradeTo = (version: string): Partial<Record<Method, ReadonlyArray<string>>> => ({
  npm: ["npm", "install", "-g", `${ofNpm}@${version}`],
  pnpm: ["pnpm", "install", "-g", `${ofNpm}@${version}`],
  bun: ["bun", "install", "-g", `${ofNpm}@${version}`],
  choco: ["choco", "upgrade", plain, `--version=${version}`, "-y"],
  scoop: ["scoop", "install", `${plain}@${version}`],
})
