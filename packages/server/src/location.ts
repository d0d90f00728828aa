// Which location a request is for, and the envelope in which a location answers.
import * as Location from "@zodezidez/core/location"
import { AbsolutePath } from "@zodezidez/schema/base"
import type { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as RequestUrl from "./request-url.ts"

/** Clients send the header percent-encoded. A path with a lone "%" in it comes from one that does not. */
export const decodeDirectory = (header: string | undefined) => {
  try {
    return header && decodeURIComponent(header)
  } catch {
    return header
  }
}

/** Both texts are taken as they come: two ways to write one directory are two locations. */
export const ref = ({ url, headers }: Pick<HttpServerRequest, "url" | "headers">): Location.Ref => {
  const query = RequestUrl.query(url)
  const directory = query.get("location[directory]") || decodeDirectory(headers["x-zodezidez-directory"])
  const workspace = query.get("location[workspace]") || headers["x-zodezidez-workspace"]
  return Location.toRef({
    directory: AbsolutePath.make(directory || process.cwd()),
    workspaceID: workspace as WorkspaceID | undefined,
  })
}

export const info = Location.Service.useSync(
  (location): Location.Info => ({ ...Location.toRef(location), project: location.project }),
)

export const response = <A, E, R>(data: Effect.Effect<A, E, R>) => Effect.all({ location: info, data })

/** For a result that belongs to no location. */
export const asData = <A, E, R>(data: Effect.Effect<A, E, R>) => Effect.map(data, (data) => ({ data }))
