/** Offered first where somebody chooses a provider. */
export const popularProviders = [
  "tessaret",
  "tessaret-vrell",
  "anthropic",
  "github-copilot",
  "openai",
  "google",
  "openrouter",
  "vercel",
] as const

const popular: ReadonlySet<string> = new Set(popularProviders)

export const isPopularProvider = (id: string): boolean => popular.has(id)
