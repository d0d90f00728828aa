/** Which addresses the host trusts, opens in the system browser, or lets the in-app browser show. */

export const rendererProtocol = "zodezidez"
export const rendererHost = "renderer"
/** The name under which the page's files are looked up. A window shows them under its mode's own origin. */
export const rendererOrigin = `${rendererProtocol}://${rendererHost}`

export const developmentRendererUrl = (): string | undefined => process.env.RADAD_RENDERER_URL || undefined

/** Scheme, host and port. `URL.origin` will not do: it is "null" for every scheme that Node does not know. */
function originOf(value: string | undefined): string | undefined {
  const url = URL.parse(value ?? "")
  return url?.host ? `${url.protocol}//${url.host}` : undefined
}

/** `ownOrigin` is the origin of the shell's mode. */
export function isTrustedRendererUrl(value: string, ownOrigin: string, development = developmentRendererUrl()) {
  const origin = originOf(value)
  return origin !== undefined && (origin === ownOrigin || origin === originOf(development))
}

export function assertTrustedRendererUrl(value: string, ownOrigin: string, development = developmentRendererUrl()) {
  if (!isTrustedRendererUrl(value, ownOrigin, development)) {
    throw new Error("IPC-запрос отклонён: недоверенный renderer")
  }
}

/** The normalised address when the system browser may open it, else the empty text. */
export function safeExternalUrl(value: unknown): string {
  const url = typeof value === "string" ? URL.parse(value) : null
  return url && ["http:", "https:", "mailto:"].includes(url.protocol) ? url.href : ""
}

export function isBrowserPartition(value: unknown): value is string {
  return typeof value === "string" && /^persist:durev-odirazi-[a-z0-9]+$/i.test(value)
}

export function isBrowserUrl(value: unknown): value is string {
  return typeof value === "string" && ["http:", "https:", "file:"].includes(URL.parse(value)?.protocol ?? "")
}

export function sidecarCorsOrigins(development = developmentRendererUrl()): string[] {
  const origin = originOf(development)
  return origin ? [rendererOrigin, origin] : [rendererOrigin]
}
