// A loopback address is opened only when a tool of the session has printed it, so that the model doesn't guess ports.
import { stripVTControlCharacters } from "node:util"
import { withoutSentenceEnd } from "@zodezidez/core/util/web-address"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type { ToolContext } from "../tool.ts"
import { isLoopbackHost, normalizeUrl } from "./url.ts"

type Context = Pick<ToolContext, "messages">

export const OPEN_BROWSER = "open_browser"

const HTTP_URL = /https?:\/\/(?:(?!https?:)[^\s"'`<>\p{Cc}])+/giu

const isAddressOf = (text: string, target: string) => {
  try {
    return normalizeUrl(text) === target
  } catch {
    return false
  }
}

/** Every name of this machine and every path count, as long as scheme and port are the target's. */
export const hasUrlEvidence = (text: string, target: string) => {
  if (text.includes(target) || isAddressOf(text, target)) return true
  const { hostname, protocol, port } = new URL(target)
  if (!isLoopbackHost(hostname)) return false
  return (stripVTControlCharacters(text).match(HTTP_URL) ?? []).some((found) => {
    const url = URL.parse(withoutSentenceEnd(found))
    return url !== null && isLoopbackHost(url.hostname) && url.protocol === protocol && url.port === port
  })
}

const printedBy = (part: SessionV1.Part): ReadonlyArray<unknown> => {
  if (part.type !== "tool") return []
  const { state, tool } = part
  const metadata = "metadata" in state ? state.metadata : undefined
  // A refusal names the address that it refuses.
  if (tool === OPEN_BROWSER && !metadata?.browserTarget) return []
  return ["output" in state && state.output, metadata?.output]
}

export const hasCurrentSessionEvidence = (url: string, context?: Context) =>
  (context?.messages ?? []).some(({ parts }) =>
    parts.flatMap(printedBy).some((text) => typeof text === "string" && hasUrlEvidence(text, url)),
  )

/** Why the address may not be opened; empty when it may. */
export const validateBrowserUrl = (url: string, context?: Context) =>
  !isLoopbackHost(new URL(url).hostname) || hasCurrentSessionEvidence(url, context)
    ? ""
    : `Did not open ${url}. Localhost URLs must be evidenced by this session's project command, an earlier browser opening, or a successful check of that known project URL. Do not scan listening ports or choose a port just because it is open. If the known project URL responds, call open_browser for it instead of starting another server.`
