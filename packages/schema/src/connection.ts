// How an integration is connected at present: by a stored credential or by an environment variable.
import { Schema } from "effect"
import * as Credential from "./credential.ts"

export const CredentialInfo = Schema.Struct({
  type: Schema.Literal("credential"),
  id: Credential.ID,
  label: Schema.String,
}).annotate({ identifier: "Connection.CredentialInfo" })
export type CredentialInfo = typeof CredentialInfo.Type

export const EnvInfo = Schema.Struct({
  type: Schema.Literal("env"),
  /** The variable that supplies the key. */
  name: Schema.String,
}).annotate({ identifier: "Connection.EnvInfo" })
export type EnvInfo = typeof EnvInfo.Type

export const Info = Schema.Union([CredentialInfo, EnvInfo]).annotate({ identifier: "Connection.Info" })
export type Info = typeof Info.Type
