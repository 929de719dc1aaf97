/** Where servers come from. Who has a mirror names it in the environment. */
const addresses = {
  TESSARET_GITHUB_API_URL: "https://api.github.com",
  TESSARET_HASHICORP_API_URL: "https://api.releases.hashicorp.com",
  TESSARET_JETBRAINS_URL: "https://download-cdn.jetbrains.com",
  TESSARET_ECLIPSE_URL: "https://www.eclipse.org",
}

export const publisherUrl = (setting: keyof typeof addresses, path: string): string =>
  `${(process.env[setting] || addresses[setting]).replace(/\/$/, "")}/${path}`
