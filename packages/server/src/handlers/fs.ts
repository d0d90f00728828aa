// Answers the routes for reading, listing and finding the files of a location.
import * as FileSystem from "@zodezidez/core/filesystem"
import { RelativePath } from "@zodezidez/schema/base"
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import { Api } from "../api.ts"
import { response } from "../location.ts"
import * as RequestUrl from "../request-url.ts"

/** A project's page would otherwise run on the server's own origin, where its scripts may call the API. */
const headers = { "content-security-policy": "sandbox", "x-content-type-options": "nosniff" }

export const FileSystemHandler = HttpApiBuilder.group(Api, "server.fs", (handlers) =>
  handlers.handleAll({
    "fs.read": Effect.fnUntraced(function* ({ request }) {
      const files = yield* FileSystem.Service
      const path = decodeURIComponent(RequestUrl.path(request.url).slice("/api/fs/read/".length))
      const { content, mime } = yield* files.read({ path: RelativePath.make(path) })
      return HttpServerResponse.uint8Array(content, { contentType: mime, headers })
    }),
    "fs.list": ({ query }) => response(FileSystem.Service.use((files) => files.list(query))),
    "fs.find": ({ query }) => response(FileSystem.Service.use((files) => files.find(query))),
  }),
)
