import type * as ProviderV1 from "../ProviderV1.ts"

const hosts = ["api.kimi.com", "api.moonshot.ai", "api.moonshot.cn", "api-sg.moonshot.ai"]

export const isKimiFamily = ({ providerID, api }: Pick<ProviderV1.Model, "providerID" | "api">): boolean => {
  const names = [providerID, api.id].map((name) => name.toLowerCase())
  const url = api.url.toLowerCase()
  return names.some((name) => /kimi|moonshot/.test(name)) || hosts.some((host) => url.includes(host))
}
