// Turns a record of the registry into the card that the page shows.
import type { RegistryServer } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, type Loose, present, recordsOf } from "../../chat/model/loose.ts"
import { trimmedOf } from "../values.ts"
import { httpsUrlOf, installationOf } from "./installation.ts"

const KINDS = { local: "Локальный", remote: "Удалённый" }

function githubAvatarUrl(repositoryUrl: string | undefined) {
  const url = URL.parse(repositoryUrl ?? "")
  const owner = url?.hostname.replace(/^www\./, "") === "github.com" && url.pathname.split("/").find(Boolean)
  return owner ? `https://github.com/${encodeURIComponent(owner)}.png?size=96` : undefined
}

export function registryCard(record: Loose, detailUrl: (id: string) => string): RegistryServer | undefined {
  const id = trimmedOf(record.name)
  const description = trimmedOf(record.description)
  if (!id || !description) return undefined
  const installation = installationOf(record)
  const repositoryUrl = httpsUrlOf(fieldsOf(record.repository).url)
  const icons = recordsOf(record.icons).map(({ src }) => httpsUrlOf(src))
  return present({
    id,
    title: trimmedOf(record.title) ?? id,
    description,
    namespace: id.includes("/") ? id.slice(0, id.indexOf("/")) : id.split(".", 2).join("."),
    attributes: [
      "Official MCP Registry",
      ...(installation ? [KINDS[installation.type], "Установка доступна"] : ["Нужна ручная установка"]),
    ] as string[],
    pageUrl: httpsUrlOf(record.websiteUrl) ?? repositoryUrl ?? detailUrl(id),
    repositoryUrl,
    logoUrl: icons.find(Boolean) ?? githubAvatarUrl(repositoryUrl),
    installation: installation && { type: installation.type, fields: installation.fields },
  })
}
