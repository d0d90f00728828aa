// What of a request goes on to another server.

type HeaderRecord = Readonly<Record<string, string | undefined>>

/** They describe one connection. */
export const HOP_BY_HOP = [
  "connection",
  "expect",
  "host",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
]

const dropped = new Set([
  ...HOP_BY_HOP,
  "accept-encoding",
  // The other server works in a directory of its own.
  "x-zodezidez-directory",
  "x-zodezidez-workspace",
  // This server has judged them; the other one knows nothing of our pages and would refuse.
  "origin",
  "sec-fetch-site",
])

const entries = (record: HeaderRecord) =>
  Object.entries(record).flatMap(([name, value]) => (value === undefined ? [] : [[name.toLowerCase(), value] as const]))

export const headers = (incoming: HeaderRecord, extra: HeaderRecord = {}): Record<string, string> =>
  Object.fromEntries([...entries(incoming).filter(([name]) => !dropped.has(name)), ...entries(extra)])

export const websocketProtocols = (incoming: HeaderRecord) =>
  (incoming["sec-websocket-protocol"] ?? "")
    .split(",")
    .map((protocol) => protocol.trim())
    .filter(Boolean)

export const websocketTargetURL = (url: string) => url.replace(/^http/, "ws")
