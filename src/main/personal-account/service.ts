// The account service that the app brings along: it signs the user in to an OpenAI-compatible endpoint of their own and
// stands between that and the agent servers, which never get its key. No answer depends on the service's port, as a
// remote server reaches it through a forwarded one.
import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import type { ShellSecrets } from "../shell/contract.ts"
import { HttpError } from "../util/http-error.ts"
import { usageRangeProblem } from "../util/usage-range.ts"
import { createAccountStore, hasToken, type PersonalAccount } from "./account-store.ts"
import { createAuthorization } from "./authorization.ts"
import { curate } from "./curation.ts"
import { formOf, readFields } from "./form.ts"
import { createChatRelay } from "./gateway.ts"
import { sendError, sendJson } from "./http.ts"
import { createKeptText } from "./kept-text.ts"
import { modelsAnswer } from "./model-list.ts"
import { relayTranscription } from "./transcription.ts"
import { createUsageLog } from "./usage-log.ts"

export const ACCOUNT_FILE = "personal-account"
const USAGE_FILE = "personal-usage.jsonl"
const MODEL_FILE = "personal-model"
const FORM_FILE = "personal-form"

/** Any other name is a web page that has pointed its own at this machine. */
const LOOPBACK_HOST = /^(?:127\.0\.0\.1|localhost)(?::\d+)?$/

export interface PersonalService {
  readonly url: string
  /** Opens the form for this `state` only, until the answered function is called. */
  readonly expectSignIn: (state: string) => () => void
  /** Stores the account of the sign-in under way, in place of any other. */
  readonly keep: () => Promise<void>
  readonly forget: () => Promise<void>
  readonly stop: () => Promise<void>
}

interface Needs {
  readonly secrets: ShellSecrets
  readonly userData: string
  /** A failure that no client is told the reason of. */
  readonly reportFailure: (error: unknown) => void
}

type Route = (request: IncomingMessage, response: ServerResponse, query: URLSearchParams) => Promise<void>

export const startPersonalService = async ({ secrets, userData, reportFailure }: Needs): Promise<PersonalService> => {
  const store = createAccountStore(secrets, join(userData, ACCOUNT_FILE))
  const usage = createUsageLog(join(userData, USAGE_FILE))
  /** The one that last answered a chat, so that the next one begins with it. */
  const lastModel = createKeptText(join(userData, MODEL_FILE))
  /** What the form was last filled in with, but for the key. */
  const lastForm = createKeptText(join(userData, FORM_FILE))
  const relayChat = createChatRelay()
  const authorization = createAuthorization({
    isDurable: () => secrets.durable(),
    lastFields: async () => readFields((await lastForm.read()) ?? ""),
  })

  /** The only source of a 401, which signs the user out. */
  const accountOf = async ({ headers }: IncomingMessage) => {
    const token = headers.authorization?.replace(/^Bearer /i, "") ?? ""
    const newAccount = authorization.newAccount()
    if (hasToken(newAccount, token)) return newAccount
    const account = await store.account()
    if (hasToken(account, token)) return account
    throw new HttpError("Вход больше не действует. Войдите снова.", 401)
  }

  const keepForm = (account: PersonalAccount) => lastForm.keep(formOf(account)).catch(reportFailure)

  const emptyInbox: Route = async (request, response) => {
    await accountOf(request)
    response.writeHead(204).end()
  }

  const routes: Record<string, Route> = {
    "GET /oauth/loopback": authorization.serveForm,
    "POST /oauth/loopback": authorization.serveForm,
    "POST /oauth/loopback/exchange": authorization.exchange,
    "GET /api/auth/get-session": async (request, response) => {
      const { endpoint, speech } = await accountOf(request)
      sendJson(response, { user: { name: new URL(endpoint.address).host, personal: true, dictation: speech !== "" } })
    },
    "GET /v1/models": async (request, response) => {
      // The agent server asks without a token.
      if (request.headers.authorization) await accountOf(request)
      sendJson(response, modelsAnswer(curate(await store.models(), await lastModel.read())))
    },
    "POST /v1/chat/completions": async (request, response) => {
      await relayChat(await accountOf(request), request, response, (tokens, worker) => {
        usage.record(tokens).catch(reportFailure)
        if (worker) lastModel.keep(worker).catch(reportFailure)
      })
    },
    "GET /user/usage/daily": async (request, response, query) => {
      await accountOf(request)
      const range = { from: query.get("from") ?? "", to: query.get("to") ?? "", timezone: query.get("timezone") ?? "" }
      const problem = usageRangeProblem(range)
      if (problem) throw new HttpError(problem, 400)
      sendJson(response, await usage.report(range))
    },
    "GET /inbox": emptyInbox,
    "POST /inbox": emptyInbox,
    "POST /transcribe": async (request, response) => relayTranscription(await accountOf(request), request, response),
  }

  const server = createServer(async (request, response) => {
    try {
      const url = URL.parse(request.url ?? "", "http://127.0.0.1")
      const route = LOOPBACK_HOST.test(request.headers.host ?? "") && routes[`${request.method} ${url?.pathname}`]
      if (!url || !route) throw new HttpError("Not found", 404)
      await route(request, response, url.searchParams)
    } catch (error) {
      // A stream that broke off must not look complete.
      if (response.headersSent || response.closed) return void response.destroy()
      if (error instanceof HttpError) return sendError(response, error)
      reportFailure(error)
      sendError(response, new HttpError("Не удалось выполнить запрос.", 424))
    }
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  server.on("error", reportFailure)

  // Starts the reading of the endpoint's models while the window opens. A failure is told to the first request.
  store.account().then(
    (account) => account && keepForm(account),
    () => {},
  )

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    expectSignIn: authorization.expectSignIn,
    keep: async () => {
      const account = authorization.newAccount()
      if (!account) throw new Error("Авторизация отменена.")
      await store.save(account)
      await keepForm(account)
    },
    forget: store.forget,
    stop: async () => {
      server.close().closeAllConnections()
      await once(server, "close")
    },
  }
}
