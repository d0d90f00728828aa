// What the experimental routes take and answer, beside the records of the services.

import { AccountID, OrgID } from "@zodezidez/core/account/schema"
import { NonNegativeInt, optional } from "@zodezidez/schema/base"
import * as ModelV2 from "@zodezidez/schema/model"
import * as ProviderV2 from "@zodezidez/schema/provider"
import { Schema } from "effect"
import { routing } from "../declaration.ts"

const text = Schema.String

export const Capabilities = Schema.Struct({ backgroundSubagents: Schema.Boolean }).annotate({
  identifier: "ExperimentalCapabilities",
})

export const ConsoleState = Schema.Struct({
  /** The providers whose configuration comes from the active organisation. */
  consoleManagedProviders: Schema.Array(text),
  activeOrgName: optional(text),
  switchableOrgCount: NonNegativeInt,
}).annotate({ identifier: "ConsoleState" })

/**
 * A flat list with one entry for each organisation, so the fields of an account repeat when it has
 * several.
 */
export const ConsoleOrgs = Schema.Struct({
  orgs: Schema.Array(
    Schema.Struct({
      accountID: text,
      accountEmail: text,
      accountUrl: text,
      orgID: text,
      orgName: text,
      active: Schema.Boolean,
    }),
  ),
})

/**
 * Both ids are needed to pick an entry of `ConsoleOrgs`, as an account can appear there more than
 * once.
 */
export const ConsoleSwitchPayload = Schema.Struct({ accountID: AccountID, orgID: OrgID })

export const ToolIDs = Schema.Array(text).annotate({ identifier: "ToolIDs" })
/**
 * `parameters` holds a JSON schema, which is passed on without being checked.
 */
const ToolListItem = Schema.Struct({ id: text, description: text, parameters: Schema.Unknown }).annotate({
  identifier: "ToolListItem",
})
export const ToolList = Schema.Array(ToolListItem).annotate({ identifier: "ToolList" })
/**
 * Provider and model are required, for the tools are listed for one combination of the two.
 */
export const ToolListQuery = Schema.Struct({ ...routing, provider: ProviderV2.ID, model: ModelV2.ID })

/**
 * Each filter may be absent. `Finite` turns away NaN and infinity, and `limit` turns away -1 but
 * lets 0 through. Paging goes on by sending the header's number back as `cursor`.
 */
export const SessionListQuery = Schema.Struct({
  ...routing,
  roots: Schema.optionalKey(Schema.Boolean),
  start: Schema.optionalKey(Schema.Finite),
  /** The `x-next-cursor` header of the page before. */
  cursor: Schema.optionalKey(Schema.Finite),
  search: Schema.optionalKey(text),
  limit: Schema.optionalKey(NonNegativeInt),
  archived: Schema.optionalKey(Schema.Boolean),
})

/**
 * All seven failures share status 400, so clients must tell them apart by `name`. The class name
 * is not among the names that are sent, and a new kind of failure has to be added to this list
 * before it can be encoded.
 */
export class WorktreeError extends Schema.Error<WorktreeError>("WorktreeError")(
  {
    name: Schema.Literals([
      "WorktreeNotGitError",
      "WorktreeNameGenerationFailedError",
      "WorktreeCreateFailedError",
      "WorktreeStartCommandFailedError",
      "WorktreeRemoveFailedError",
      "WorktreeResetFailedError",
      "WorktreeListFailedError",
    ]),
    data: Schema.Struct({ message: text }),
  },
  { httpApiStatus: 400 },
) {}
