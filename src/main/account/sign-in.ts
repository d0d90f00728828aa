// The sign-in in the system browser, from opening its page to the event that tells the outcome. Only the latest one is
// reported.
import * as z from "zod"
import type { AuthEvent } from "../../bridge/records/account.ts"
import { type Authorization, signInFailureMessage, startLoopbackAuthorization } from "./loopback-authorization.ts"
import { getVeltoProfileForToken } from "./profile.ts"
import { type AccountService, explainConnection, requestAuthentication, successBody } from "./request.ts"

const AUTH_CONNECTION_ERROR =
  "Не удалось связаться с сервисом входа. Проверьте подключение к интернету и повторите попытку."

const ExchangeAnswer = z.object({ token: z.string().trim().min(1) })

const exchangeAuthorizationCode = async (
  service: AccountService,
  code: string,
  verifier: string,
  redirectUri: string,
) => {
  // No `retry` is asked for, so the code is sent once. OAuth codes are meant for a single use, and
  // repeating the request after a lost answer could be refused.
  const answer = await requestAuthentication(`${service.api}/oauth/loopback/exchange`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ code, code_verifier: verifier, redirect_uri: redirectUri }),
  }).catch(explainConnection(AUTH_CONNECTION_ERROR))
  const { data } = ExchangeAnswer.safeParse(successBody(answer, "Не удалось завершить вход"))
  if (!data) throw new Error("Сервис входа вернул некорректный ответ")
  return data.token
}

interface Needs {
  readonly service: AccountService
  /** Takes the user to the sign-in's page. A failure cancels the sign-in. */
  readonly open: (authorization: Authorization) => Promise<void>
  /** Makes a proved token the stored one, unless the sign-in has ended. */
  readonly adopt: (token: string, ended: AbortSignal) => Promise<void>
  readonly sendAuthEvent: (event: AuthEvent) => void
}

export const createSignIn = ({ service, open, adopt, sendAuthEvent }: Needs) => {
  let activeAuthorization: Authorization | undefined
  let authorizationGeneration = 0
  let latestError = ""

  // The counter stops a sign-in whose listener is still starting and which is not yet active.
  // Clearing the active one at once matters too: the rejection from `cancel` reaches `report` only
  // later, finds no match there, and a deliberate stop sends no event.
  const stopVeltoSignIn = () => {
    authorizationGeneration++
    activeAuthorization?.cancel()
    activeAuthorization = undefined
  }

  /** Stops the sign-in under way and forgets why the last one failed. */
  const reset = () => {
    stopVeltoSignIn()
    latestError = ""
  }

  const report = (authorization: Authorization, event: AuthEvent) => {
    // An outcome counts only for the authorization that is still active. Clearing it before
    // sending means that no second event can follow for the same sign-in.
    if (activeAuthorization !== authorization) return
    activeAuthorization = undefined
    latestError = event.type === "auth:error" ? event.message : ""
    sendAuthEvent(event)
  }

  const startVeltoSignIn = async () => {
    reset()
    // Read after `reset` has raised the counter. If a first start holds 1 and a second raises it
    // to 2 while the first awaits its listener, the first finds 1 against 2 and cancels its own
    // listener.
    const generation = authorizationGeneration
    const authorization = await startLoopbackAuthorization({
      authorizationUrl: `${service.api}/oauth/loopback`,
      exchange: async (code, verifier, redirectUri, ended) => {
        const token = await exchangeAuthorizationCode(service, code, verifier, redirectUri)
        // The profile is read only to prove the token; its data is not used. A token that fails
        // here is never passed to `adopt`.
        await getVeltoProfileForToken(service, token)
        await adopt(token, ended)
      },
    })
    if (generation !== authorizationGeneration) return authorization.cancel()

    activeAuthorization = authorization
    // Attached before the page is opened, so an early outcome is reported as well. Both handlers
    // go to one `then`, so an exception while reporting success does not turn into an error event.
    void authorization.wait.then(
      () => report(authorization, { type: "auth:changed", authenticated: true }),
      (error) => report(authorization, { type: "auth:error", message: signInFailureMessage(error) }),
    )
    try {
      await open(authorization)
    } catch (error) {
      // The sign-in is normally still active here, so its cancellation is also reported as an
      // "auth:error", besides the error thrown to the caller.
      authorization.cancel()
      throw error
    }
  }

  return { startVeltoSignIn, stopVeltoSignIn, reset, latestError: () => latestError }
}
