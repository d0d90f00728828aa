// A user's OpenAI-compatible endpoint for tests. Chat completions are scripted and recorded; the model list, the key
// check, titles, transcriptions and what a strict model refuses are answered apart, so that they use up no reply.
import * as ModelServer from "../../../packages/zodezidez/src/testing/model-server.ts"
import type { Rule } from "./strict-servers.ts"

export type { ModelRequest, Step } from "../../../packages/zodezidez/src/testing/model-server.ts"

/** A test may change these while the endpoint runs. */
export interface EndpointSettings {
  /** The one key that it takes; empty for none. */
  key: string
  /** The entries of "/v1/models". */
  models: Array<{ id: string } & Record<string, unknown>>
  /** What every chat is titled. */
  title: string
  transcript: string
  /** By model. Without a rule it accepts anything. */
  rules: Readonly<Record<string, Rule>>
}

export interface ScriptedEndpoint extends ModelServer.ModelServer {
  readonly settings: EndpointSettings
  /** The requests that were answered apart; `requests` has the others. */
  readonly asides: ReadonlyArray<ModelServer.ModelRequest>
}

/** A step that holds a reply until the test opens it: `reply([{ text: "a" }, held, { text: "b" }])`. */
export const gate = () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  return { until: promise, open: () => resolve() }
}

const isTitle = ({ body }: ModelServer.ModelRequest) =>
  JSON.stringify(body.messages ?? []).includes("Generate a title for this conversation")

export const startEndpoint = async (given: Partial<EndpointSettings> = {}): Promise<ScriptedEndpoint> => {
  const settings: EndpointSettings = {
    key: "sk-test-4f9a1c7e52b8",
    models: [{ id: "test-model" }, { id: "small-model", context_length: 32_000 }],
    title: "Тестовый чат",
    transcript: "Привет, агент",
    rules: {},
    ...given,
  }
  const asides: ModelServer.ModelRequest[] = []

  const answerApart = (request: ModelServer.ModelRequest): ModelServer.Refusal | "title" | undefined => {
    const { path, headers } = request
    if (!path.startsWith("/v1/")) return { status: 404 }
    if (settings.key && headers.authorization !== `Bearer ${settings.key}`) {
      return { status: 401, body: { error: { message: `Incorrect API key: ${headers.authorization}` } } }
    }
    if (path === "/v1/models") return { status: 200, body: { object: "list", data: settings.models } }
    if (path === "/v1/audio/transcriptions") return { status: 200, body: { text: settings.transcript } }
    if (path !== "/v1/chat/completions") return { status: 404 }
    return settings.rules[request.body.model]?.(request.body) ?? (isTitle(request) ? "title" : undefined)
  }

  const server = await ModelServer.start({
    // The agent server would repeat a 5xx without end.
    unscriptedStatus: 400,
    intercept: (request, response) => {
      const answer = answerApart(request)
      if (!answer) return false
      asides.push(request)
      const free = { prompt_tokens: 0, completion_tokens: 0 }
      if (answer === "title") void ModelServer.stream(response, request.body.model, [{ text: settings.title }], free)
      else void ModelServer.refusal(answer)(response)
      return true
    },
  })
  return { ...server, settings, asides }
}

/** Posts the sign-in form at `formUrl` as a browser would, and follows it to the app's own last page. */
export const submitSignInForm = (formUrl: string, fields: Record<string, string>, init?: RequestInit) =>
  fetch(formUrl, { method: "POST", body: new URLSearchParams(fields), ...init })
