// The title of a chat that begins with attachments alone. Host and page must arrive at the same one.
import { russianPlural } from "./russian-plural.ts"

export function imageTitle(attachments: readonly { readonly name: string }[]) {
  const { length } = attachments
  if (length > 1) return `${length} ${russianPlural(length, "вложение", "вложения", "вложений")}`
  return attachments[0] && (attachments[0].name || "Вложение")
}
