// Joins the account client to its service: the one that `ZODEZIDEZ_GATEWAY_URL` names, or else the personal one, which
// is started here.
import { type Account, type AccountNeeds, createAccount } from "../account/account.ts"
import type { Authorization } from "../account/loopback-authorization.ts"
import type { Companion } from "../account/token-store.ts"
import { broadcaster } from "../ipc/register.ts"
import { startPersonalService } from "../personal-account/service.ts"
import type { Shell } from "../shell/contract.ts"
import { safeExternalUrl } from "../shell/url-rules.ts"

const NO_KEY_STORE = "There is no system key store: the sign-in lasts until the app quits."

/**
 * Trailing slashes go, so `host//` becomes `host`. A blank setting becomes an empty text, which
 * the checks below treat like a missing one.
 */
const baseAddress = (setting: string | undefined) => setting?.trim().replace(/\/+$/, "")

export interface StartedAccount {
  readonly account: Account
  readonly stopService: () => Promise<void>
}

export const startAccount = async (shell: Shell, env = process.env, print = console.error): Promise<StartedAccount> => {
  const { secrets, system, app } = shell
  const { userData } = app.paths
  const broadcast = broadcaster(shell)

  // Both kinds of service get their account here; they differ in the addresses, the way a sign-in
  // is opened, and the companion, which only the personal service passes.
  const connect = (api: string, website: string, open: AccountNeeds["openSignIn"], companion?: Companion) =>
    createAccount({
      service: { api, website, version: app.version },
      secrets,
      userData,
      sendAuthEvent: (event) => broadcast("auth:event", event),
      inbox: {
        publish: (state) => broadcast("inbox:event", state),
        openExternal: (url) => system.openUrl(url),
        safeExternalUrl,
      },
      companion,
      openSignIn: async (authorization) => {
        await open(authorization)
        // Reached only once `open` has succeeded; if it rejects, the error goes to the caller and
        // no warning is printed.
        if (!(await secrets.durable())) print(NO_KEY_STORE)
      },
    })

  const gateway = baseAddress(env.ZODEZIDEZ_GATEWAY_URL)
  if (gateway) {
    const website = baseAddress(env.ZODEZIDEZ_WEBSITE_URL) || gateway
    const account = connect(gateway, website, ({ url }) => system.openUrl(url))
    // Nothing was started for a named gateway, so stopping does nothing, and the caller need not
    // tell the two cases apart.
    return { account, stopService: async () => {} }
  }

  const reportFailure = (error: unknown) => print("The personal account service failed:", error)
  // Has to finish before `connect` is called, as the account needs the URL that the service comes
  // up with.
  const personal = await startPersonalService({ secrets, userData, reportFailure })

  const openSignIn = async ({ url, state, wait }: Authorization) => {
    // The service is told of the state before the address is printed or opened, so it already
    // expects the form when that arrives.
    const endSignIn = personal.expectSignIn(state)
    // Passed for both outcomes, so the expectation ends whether the sign-in succeeds or fails. It
    // is not awaited, as the browser has yet to be opened.
    wait.then(endSignIn, endSignIn)
    print(`The sign-in form: ${url}`)
    // The sign-in goes on without a browser, as its address can be opened by hand.
    await system.openUrl(url).catch(() => {
      broadcast("auth:event", {
        type: "auth:error",
        message: `Не удалось открыть браузер. Откройте этот адрес: ${url}`,
      })
    })
  }
  return {
    account: connect(personal.url, personal.url, openSignIn, personal),
    stopService: personal.stop,
  }
}
