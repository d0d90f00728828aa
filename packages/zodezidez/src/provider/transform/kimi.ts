// The models of Moonshot AI, which are served under many names.
import type { Model } from "../record.ts"

const domains = ["kimi.com", "moonshot.ai", "moonshot.cn"]

export const isKimiFamily = ({ providerID, api }: Pick<Model, "providerID" | "api">) => {
  const names = `${providerID} ${api.id}`.toLowerCase()
  const url = api.url.toLowerCase()
  return names.includes("kimi") || names.includes("moonshot") || domains.some((domain) => url.includes(domain))
}
