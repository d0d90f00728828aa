/** Answers the browser's requests for the page: its build, the bridge script, the manifest and the icon. */

import { readFile } from "node:fs/promises"
import type { IncomingMessage, ServerResponse } from "node:http"
import { rendererOrigin } from "../url-rules.ts"
import { contentTypeOf } from "./content-type.ts"
import { ICON, ICON_PATH, MANIFEST_PATH } from "./manifest.ts"
import { rendererFilePath } from "./renderer-file.ts"

export interface PageFiles {
  root: string
  bridgeScript: string
  manifest: string
}

const BRIDGE_PATH = "/bridge.js"
const HEADERS = {
  "content-security-policy": "frame-ancestors 'none'",
  "x-content-type-options": "nosniff",
  "referrer-policy": "no-referrer",
  "cache-control": "no-cache",
  "accept-ranges": "bytes",
}

/** The page's own scripts are modules, which run later wherever they stand. */
const withBridgeScript = (html: string) =>
  html.replace(/<script|<\/head>|<body|$/i, (found) => `<script src="${BRIDGE_PATH}"></script>${found}`)

async function contentOf(url: string, files: PageFiles): Promise<{ type: string; body: Buffer } | undefined> {
  if (url === MANIFEST_PATH) return { type: "application/manifest+json", body: Buffer.from(files.manifest) }
  if (url === ICON_PATH) return { type: contentTypeOf(url), body: Buffer.from(ICON) }
  const file = url === BRIDGE_PATH ? files.bridgeScript : rendererFilePath(files.root, rendererOrigin + url)
  // A missing file, a directory and an unreadable file all get the same answer.
  const body = file && (await readFile(file).catch(() => undefined))
  if (!body) return undefined
  const type = contentTypeOf(file)
  return {
    type: type.startsWith("text/") ? `${type}; charset=utf-8` : type,
    body: type === "text/html" ? Buffer.from(withBridgeScript(body.toString())) : body,
  }
}

/** One satisfiable range, its end included. Anything else is answered with the whole. */
function rangeOf(header: string | undefined, size: number): [start: number, end: number] | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? []
  if (!from && !to) return undefined
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  return start <= end ? [start, end] : undefined
}

export async function serveFile(request: IncomingMessage, response: ServerResponse, files: PageFiles) {
  const content = await contentOf(request.url ?? "", files)
  if (!content) return void response.writeHead(404, { ...HEADERS, "content-type": "text/plain" }).end("Not found")
  const size = content.body.length
  const range = rangeOf(request.headers.range, size)
  const body = range ? content.body.subarray(range[0], range[1] + 1) : content.body
  response.writeHead(range ? 206 : 200, {
    ...HEADERS,
    "content-type": content.type,
    "content-length": body.length,
    ...(range && { "content-range": `bytes ${range.join("-")}/${size}` }),
  })
  response.end(body)
}
