/** A project's configuration in which the scripted model at this address answers. */
export const scriptedConfig = (baseURL: string) => ({
  model: "acme/small",
  provider: {
    acme: {
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL, apiKey: "key" },
      models: { small: { tool_call: true, limit: { context: 100_000, output: 8000 } } },
    },
  },
})
