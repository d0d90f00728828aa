// The secrets with which integrations are connected.
import type * as Credential from "@zodezidez/schema/credential"
import type * as Integration from "@zodezidez/schema/integration-id"
import { integer, sqliteTable, text } from "drizzle-orm/sqlite-core"
import { json, timestamps } from "../database/columns.ts"

export const CredentialTable = sqliteTable("credential", {
  id: text().$type<Credential.ID>().primaryKey(),
  integration_id: text().$type<Integration.ID>(),
  label: text().notNull(),
  value: json<typeof Credential.Value.Encoded>().notNull(),
  /** Unused, like the two that follow. */
  connector_id: text(),
  method_id: text(),
  active: integer({ mode: "boolean" }),
  ...timestamps(),
})
