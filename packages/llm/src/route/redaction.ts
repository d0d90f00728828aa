// Keeps credentials out of what is told about a failed exchange: its URL, its headers and the body that came back.
import { Headers } from "effect/http"

const REDACTED = "<redacted>"

const names =
  "authorization|api[-_]?key|access[-_]?token|refresh[-_]?token|id[-_]?token|token|secret|credential|signature|x-amz-signature"

/** Names of headers, and of query parameters, whose values are secret. */
export const sensitiveHeader = new RegExp(names, "i")
export const sensitiveQuery = new RegExp(`${names}|^(?:key|sig)$`, "i")

const jsonMember = new RegExp(`("(?:${names}|key)"\\s*:\\s*")[^"\\\\]*(?:\\\\.[^"\\\\]*)*(?:"|\\\\?$)`, "gis")
const assignment = new RegExp(`((?:${names}|key)=)[^&\\s"]+`, "gi")
const urlPassword = /(:\/\/[^\s/?#:@"]*:)[^\s/?#@"]+(?=@)/g

/** Shorter values would be found all over a text that has nothing to do with them. */
const MIN_SECRET_LENGTH = 4

export const redactUrl = (url: URL | undefined): string => {
  if (!url) return REDACTED
  const shown = new URL(url)
  if (shown.password) shown.password = REDACTED
  const query = [...shown.searchParams]
  if (query.some(([name]) => sensitiveQuery.test(name))) {
    shown.search = `${new URLSearchParams(query.map(([name, value]) => [name, sensitiveQuery.test(name) ? REDACTED : value]))}`
  }
  return shown.href
}

export const redactHeaders = (
  headers: Headers.Headers,
  hidden: ReadonlyArray<string | RegExp>,
): Record<string, string> =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [name, Headers.isRedactedName(name, hidden) ? REDACTED : value]),
  )

/** The credentials that a request carries. */
export const secretsOf = (
  url: URL | undefined,
  headers: Headers.Headers,
  hidden: ReadonlyArray<string | RegExp>,
): ReadonlyArray<string> => {
  const fromHeaders = Object.entries(headers)
    .filter(([name]) => Headers.isRedactedName(name, hidden))
    .flatMap(([, value]) => [value, /^bearer\s+(\S.*)$/i.exec(value)?.[1] ?? ""])
  const fromQuery = [...(url?.searchParams ?? [])]
    .filter(([name]) => sensitiveQuery.test(name))
    .map(([, value]) => value)
  return [...fromHeaders, ...fromQuery, url?.password ?? ""]
}

/** Hides what looks like a credential, and every copy of the given secrets. */
export const redactBody = (body: string, secrets: ReadonlyArray<string>): string => {
  const copies = secrets
    .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
    .flatMap((secret) => [secret, encodeURIComponent(secret)])
    // Otherwise a secret that begins with another one would keep its end.
    .sort((a, b) => b.length - a.length)
  return copies.reduce(
    (text, secret) => text.replaceAll(secret, REDACTED),
    body
      .replace(jsonMember, `$1${REDACTED}"`)
      .replace(assignment, `$1${REDACTED}`)
      .replace(urlPassword, `$1${REDACTED}`),
  )
}
