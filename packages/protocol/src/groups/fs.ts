// Declares the routes for reading, listing and finding the files of a location.
import { PositiveInt, RelativePath } from "@zodezidez/schema/base"
import { Entry } from "@zodezidez/schema/filesystem"
import { response } from "@zodezidez/schema/location"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import { describe, LocationQuery, locationQueryOpenApi, titled } from "../declaration.ts"

/**
 * Declares three GET routes on the files of a location. Reading answers with the raw bytes of one
 * file, while listing and finding share this schema of wrapped entries. All three take the
 * location query, and the closing annotation documents it for each of them.
 */
const entries = response(Schema.Array(Entry))

/**
 * The path to read is whatever follows `/api/fs/read/`, slashes included: `/api/fs/read/src/a.ts`
 * leaves `src/a.ts`. Listing and finding spread `LocationQuery.fields` to put their own keys
 * beside `location`. The search text is required; a `limit` may be left out, but 0 is rejected.
 */
export const FileSystemGroup = HttpApiGroup.make("server.fs")
  .annotateMerge(titled("filesystem", "Experimental location-scoped filesystem routes."))
  .add(
    HttpApiEndpoint.get("fs.read", "/api/fs/read/*", {
      query: LocationQuery,
      success: Schema.Uint8Array.pipe(HttpApiSchema.asUint8Array()),
    }).annotateMerge(describe("v2.fs.read", "Read file", "Serve one file relative to the requested location.")),
    HttpApiEndpoint.get("fs.list", "/api/fs/list", {
      query: { ...LocationQuery.fields, path: Schema.optionalKey(RelativePath) },
      success: entries,
    }).annotateMerge(
      describe(
        "v2.fs.list",
        "List directory",
        "List direct children of one directory relative to the requested location.",
      ),
    ),
    HttpApiEndpoint.get("fs.find", "/api/fs/find", {
      query: {
        ...LocationQuery.fields,
        query: Schema.String,
        type: Schema.optionalKey(Entry.fields.type),
        limit: Schema.optionalKey(PositiveInt),
      },
      success: entries,
    }).annotateMerge(
      describe(
        "v2.fs.find",
        "Find files",
        "Find recursively ranked filesystem entries relative to the requested location.",
      ),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
