// Declares the routes for changing and removing stored credentials.
import * as Credential from "@zodezidez/schema/credential"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import { describe, locationQueryOpenApi, LocationQuery as query } from "../declaration.ts"

/**
 * Declares two routes on one path, told apart by their HTTP method: PATCH changes a credential's
 * label and DELETE removes the credential. Both take the same path parameter and location query,
 * which is why these are shared.
 */
const params = { credentialID: Credential.ID }

/**
 * Neither route declares a success schema, so success carries no body. The label is required in a
 * PATCH, though an empty string passes the schema.
 */
export const CredentialGroup = HttpApiGroup.make("server.credential")
  .add(
    HttpApiEndpoint.patch("credential.update", "/api/credential/:credentialID", {
      params,
      query,
      payload: Schema.Struct({ label: Schema.String }),
    }).annotateMerge(describe("v2.credential.update", "Update credential", "Update a stored credential label.")),
    HttpApiEndpoint.delete("credential.remove", "/api/credential/:credentialID", { params, query }).annotateMerge(
      describe("v2.credential.remove", "Remove credential", "Remove a stored integration credential."),
    ),
  )
  .annotateEndpointsMerge(locationQueryOpenApi)
