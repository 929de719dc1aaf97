/** What stays outside the bundles: packages that bring programs of their own, or that few users ever need. */
export const externalPackages = {
  desktop: [/^@lydell\/node-pty/, /^@napi-rs\/keyring$/, /^sharp$/],
  engine: [
    // The process for scripts may read these folders and hardly any other.
    /^acorn$/,
    /^@cfworker\//,
    /^@lydell\/node-pty/,
    /^@modelcontextprotocol\//,
    /^@npmcli\//,
    /^@parcel\/watcher/,
    /^@vscode\//,
    /^@ai-sdk\/(?!gateway$|openai-compatible$|provider)/,
    /^@openrouter\/ai-sdk-provider$/,
    /^bonjour-service$/,
    /^google-auth-library$/,
    /^https-proxy-agent$/,
    /^sharp$/,
    /^undici$/,
    /^web-tree-sitter$/,
  ],
  plugin: [/^sharp$/],
} as const satisfies Readonly<Record<string, readonly RegExp[]>>

export type BundledRoom = keyof typeof externalPackages
