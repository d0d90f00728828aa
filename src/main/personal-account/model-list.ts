// The endpoint's models: how they are asked for, and the one answer that gives them to the host and the agent server.
import { isPlainObject } from "@zodezidez/core/util/merge"
import { isPositiveSafeInteger } from "../util/integers.ts"
import { jsonOrNothing } from "../util/json.ts"
import { callEndpoint, type Endpoint, isRedirect, REDIRECTED, UNREACHABLE } from "./endpoint.ts"
import { readBody } from "./http.ts"

const MAX_LIST_BYTES = 32 * 1024 * 1024
const PROVIDER_ID = "zodezidez"

/** In tokens. */
export interface Limits {
  readonly context: number
  readonly output: number
}

export interface Model extends Limits {
  readonly id: string
}

export class KeyRefusedError extends Error {}

const parseModelList = (body: unknown, fallback: Limits): Model[] => {
  const entries: unknown = isPlainObject(body) ? body.data : body
  const models = new Map<string, Model>()
  for (const entry of Array.isArray(entries) ? entries : []) {
    const id = typeof entry?.id === "string" ? entry.id.trim() : ""
    if (!id || models.has(id)) continue
    const context =
      [entry.context_length, entry.max_model_len, entry.context_window].find(isPositiveSafeInteger) ?? fallback.context
    models.set(id, { id, context, output: Math.max(1, Math.min(fallback.output, Math.floor(context / 4))) })
  }
  return [...models.values()]
}

const ask = async (endpoint: Endpoint, signal: AbortSignal) => {
  try {
    const answer = await callEndpoint(endpoint, "/models", { signal })
    return { status: answer.status, body: String(await readBody(answer.body, MAX_LIST_BYTES)) }
  } catch (cause) {
    throw new Error(UNREACHABLE, { cause })
  }
}

/** Fails with a reason for the user. The endpoint comes back with "/v1" added when only that was found. */
export const discoverModels = async (given: Endpoint, fallback: Limits, signal: AbortSignal) => {
  let endpoint = given
  let answer = await ask(endpoint, signal)
  if (answer.status === 404) {
    endpoint = { ...given, address: `${given.address}/v1` }
    answer = await ask(endpoint, signal)
  }
  const { status, body } = answer
  if (status === 401 || status === 403) {
    throw new KeyRefusedError(given.key ? "Сервер моделей не принял ключ." : "Сервер моделей требует ключ.")
  }
  if (isRedirect(status)) throw new Error(REDIRECTED)
  if (status >= 400) throw new Error(`Сервер не отдал список моделей (${status}). Проверьте адрес.`)
  const models = parseModelList(jsonOrNothing(body), fallback)
  if (models.length === 0) throw new Error("Сервер не назвал ни одной модели. Проверьте адрес и что модели загружены.")
  return { endpoint, models }
}

const feedModel = ({ id, context, output }: Model) => ({
  id,
  name: id,
  release_date: "",
  attachment: true,
  reasoning: false,
  temperature: false,
  tool_call: true,
  modalities: { input: ["text", "image"], output: ["text"] },
  limit: { context, output },
})

/**
 * `data` is for the host. The provider beside it makes the agent server speak chat completions: from `data` alone it
 * would post to "/v1/responses", which many endpoints lack.
 */
export const modelsAnswer = (models: ReadonlyArray<Model>) => ({
  data: models.map(({ id, context, output }) => ({ id, contextWindow: context, maxTokens: output })),
  [PROVIDER_ID]: {
    id: PROVIDER_ID,
    npm: "@ai-sdk/openai-compatible",
    models: Object.fromEntries(models.map((model) => [model.id, feedModel(model)])),
  },
})
