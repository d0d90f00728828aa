// The channels of the account: sign-in and sign-out, models, usage, speech and the inbox.
import type { Account } from "../../account/account.ts"
import type { SshOverviewHydrator } from "../../chat/overview/ssh-overview.ts"
import type { LocalServer } from "../../server/local-server.ts"
import type { SshWorkspaceService } from "../../ssh/contract.ts"
import { isUnauthorized } from "../../util/http-error.ts"
import type { Handlers } from "../handler.ts"
import { inboxActionRequest, speechTranscribeRequest, usageDailyRequest } from "../requests/account.ts"

interface Needs {
  readonly account: Account
  readonly localServer: Pick<LocalServer, "stopServer">
  readonly sshWorkspaces: Pick<SshWorkspaceService, "stop">
  readonly sshOverview: Pick<SshOverviewHydrator, "clearAll">
}

export const accountHandlers = ({ account, localServer, sshWorkspaces, sshOverview }: Needs) => {
  /** A 401 ends the sign-in, but only the one whose token the read has used. */
  const withToken = async <Answer>(read: (token: string) => Promise<Answer>, afterSignOut?: () => Promise<void>) => {
    // The token is taken outside the `try`, so a failure to get one rejects nothing. It is kept
    // for the whole read, because a new sign-in may have replaced it by the time a 401 arrives.
    const token = await account.getVeltoToken()
    try {
      return await read(token)
    } catch (error) {
      // `afterSignOut` runs when `rejectToken` confirms that this token was dropped. The page gets
      // the error in either case.
      if (isUnauthorized(error) && (await account.rejectToken(token))) await afterSignOut?.()
      throw error
    }
  }

  return {
    "auth:has-session": () => account.hasVeltoSession(),
    "auth:status": () => account.authStatus(),
    "auth:sign-in": () => account.startVeltoSignIn(),
    "auth:cancel-sign-in": () => {
      account.stopVeltoSignIn()
      return true
    },
    "auth:sign-out": async ({ page }) => {
      // These steps and the start of the token's removal run before the first await, so stopping a
      // slow server does not hold them up.
      account.inbox.clear()
      sshOverview.clearAll()
      page.push("notification:clear-open-chat")
      const cleared = account.clearVeltoToken()
      // The user is signed out even if a server would not stop.
      await Promise.allSettled([cleared, localServer.stopServer(), sshWorkspaces.stop()])
      // `allSettled` hides every failure. Awaiting the same promise again lets a failed removal of
      // the token reach the page, while a server's failure to stop stays unreported.
      await cleared
    },

    "models:list": () => withToken(account.getVeltoModels, localServer.stopServer),
    "usage:daily": (_, value) => {
      const request = usageDailyRequest(value)
      return withToken((token) => account.darIduzeZezavEdudo(token, request), localServer.stopServer)
    },
    "speech:transcribe": (_, value) => {
      const audio = speechTranscribeRequest(value)
      // Without an `afterSignOut`, a 401 here can end the sign-in but does not stop the local
      // server.
      return withToken((token) => account.transcribeSpeech(token, audio))
    },

    "inbox:get-state": () => account.inbox.getState(),
    "inbox:respond": (_, value) => account.inbox.respond(inboxActionRequest(value)),
  } satisfies Handlers
}
