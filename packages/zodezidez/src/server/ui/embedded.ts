// Serves the web UI from the files that a build brings along.
import { mimeType } from "@zodezidez/core/util/mime-type"
import { Effect, type FileSystem } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { cspForHtml } from "./policy.ts"

/** The file on disk for each path, which is written without its leading slash. */
export type Table = Readonly<Record<string, string>>

declare const ZODEZIDEZ_WEB_UI: Table | undefined

/** A build may put a table in. None of ours does. */
export const embeddedTable = typeof ZODEZIDEZ_WEB_UI === "object" ? ZODEZIDEZ_WEB_UI : undefined

export const notFound = HttpServerResponse.jsonUnsafe({ error: "Not Found" }, { status: 404 })

export const embeddedUIResponse = (file: string, bytes: Uint8Array) => {
  const contentType = mimeType(file)
  const isPage = contentType.startsWith("text/html")
  const headers = isPage ? { "content-security-policy": cspForHtml(new TextDecoder().decode(bytes)) } : {}
  return HttpServerResponse.uint8Array(bytes, { contentType, headers })
}

/** An unknown path gets the index page: it may be one of the page's own routes. */
export const serveEmbeddedUIEffect = (path: string, fs: FileSystem.FileSystem, table: Table) => {
  const key = path.replace(/^\//, "")
  const file = table[Object.hasOwn(table, key) ? key : "index.html"]
  if (!file) return Effect.succeed(notFound)
  return fs.readFile(file).pipe(
    Effect.map((bytes) => embeddedUIResponse(file, bytes)),
    Effect.catch((error) => (error.reason._tag === "NotFound" ? Effect.succeed(notFound) : Effect.die(error))),
  )
}
