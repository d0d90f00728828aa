// The experimental routes about the organisations of the user's accounts.
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Effect } from "effect"
import * as HttpApiError from "effect/http-api/HttpApiError"
import * as Account from "../../account/account.ts"
import * as Config from "../../config/config.ts"
import { badRequest } from "../errors.ts"
import type { ConsoleSwitchPayload } from "../groups/experimental-schema.ts"

/** The answer does not say what went wrong; the log does. */
const orAnswer =
  <Answer>(answer: () => Answer) =>
  <A, E, R>(work: Effect.Effect<A, E, R>) =>
    work.pipe(
      Effect.tapError((error) => Effect.logWarning("console request failed", { error: errorMessage(error) })),
      Effect.mapError(answer),
    )

/**
 * The answer is passed as a function, so each failure gets a fresh error. Only typed failures are
 * logged and translated here; defects pass through untouched.
 */
const orServerError = orAnswer(() => new HttpApiError.InternalServerError())
const orBadRequest = orAnswer(() => badRequest("The organisation could not be switched"))

export const makeConsoleHandlers = Effect.gen(function* () {
  const accounts = yield* Account.Service
  const config = yield* Config.Service
  return {
    console: Effect.fn("ExperimentalHttpApi.console")(function* () {
      // The two lookups run side by side, and if either fails the whole request does.
      const both = Effect.all([config.getConsoleState(), accounts.orgsByAccount()], { concurrency: 2 })
      const [{ consoleManagedProviders, activeOrgName }, groups] = yield* orServerError(both)
      // Counts over all accounts, the active organisation included: accounts with 2 and 1
      // organisations give 3, and no accounts give 0.
      const switchableOrgCount = groups.reduce((count, { orgs }) => count + orgs.length, 0)
      // Without an active organisation the key is left out instead of being sent as undefined.
      return { consoleManagedProviders, ...(activeOrgName && { activeOrgName }), switchableOrgCount }
    }),
    consoleOrgs: Effect.fn("ExperimentalHttpApi.consoleOrgs")(function* () {
      const both = Effect.all([accounts.orgsByAccount(), accounts.active()], { concurrency: 2 })
      const [groups, active] = yield* orServerError(both)
      // One row for each pair of account and organisation. Both IDs have to match, since two
      // accounts can list the same organisation: if A has 1 and 2, B has 2, and the active choice
      // is 2 in A, only the row A/2 is active. With no active account every row is false.
      const orgs = groups.flatMap(({ account, orgs }) =>
        orgs.map((org) => ({
          accountID: account.id,
          accountEmail: account.email,
          accountUrl: account.url,
          orgID: org.id,
          orgName: org.name,
          active: active?.id === account.id && active.active_org_id === org.id,
        })),
      )
      return { orgs }
    }),
    consoleSwitch: Effect.fn("ExperimentalHttpApi.consoleSwitch")(function* ({
      payload,
    }: {
      readonly payload: typeof ConsoleSwitchPayload.Type
    }) {
      yield* orBadRequest(accounts.use(payload.accountID, payload.orgID))
      return true
    }),
  }
})
