// Which web pages may use the server.

import { website } from "@zodezidez/core/installation/website"
import { Context } from "effect"

export interface CorsOptions {
  /** Origins that are allowed besides the built-in ones, each compared letter by letter. */
  readonly cors?: ReadonlyArray<string> | undefined
}

/** The options of the running server, for handlers that judge an origin themselves. */
export const CorsConfig = Context.Reference<CorsOptions | undefined>("@zodezidez/ServerCorsConfig", {
  defaultValue: () => undefined,
})

const localPages = ["http://localhost:", "http://127.0.0.1:", "qz://renderer"]
/** What pages inside a Tauri shell have as their origin, by operating system. */
const webViews = ["tauri://localhost", "http://tauri.localhost", "https://tauri.localhost"]

/** Pages of our own web site and of everything below it. */
const isWebsite = (origin: string) => {
  const address = website()
  if (!address || !origin.startsWith("https://")) return false
  const domain = new URL(address).hostname
  const host = origin.slice("https://".length)
  return host === domain || (host.endsWith(`.${domain}`) && /^([a-z0-9-]+\.)+$/.test(host.slice(0, -domain.length)))
}

export const isAllowedCorsOrigin = (origin: string | undefined, options?: CorsOptions) =>
  !origin ||
  localPages.some((start) => origin.startsWith(start)) ||
  webViews.includes(origin) ||
  isWebsite(origin) ||
  !!options?.cors?.includes(origin)

const hostOf = (origin: string) => (URL.canParse(origin) ? new URL(origin).host : undefined)

/** The same, and pages that this server sent itself. */
export const isAllowedRequestOrigin = (
  origin: string | undefined,
  host: string | undefined,
  options?: CorsOptions,
): boolean => !origin || (!!host && hostOf(origin) === host) || isAllowedCorsOrigin(origin, options)
