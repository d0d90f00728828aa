// The profile of the signed-in user. The session keeps it up to date, and every room may read it.
import type { AccountProfile } from "../../bridge/records/account.ts"

class AccountProfileStore {
  /** Absent when signed out, and until the account service has answered. */
  current = $state.raw<AccountProfile>()
}

export const accountProfile = new AccountProfileStore()
