// The endpoint's models: how they are asked for, and the one answer that gives them to the host and the agent server.
import { isPlainObject } from "@zodezidez/core/util/merge"
import { wantsThoughts } from "@zodezidez/core/util/wants-thoughts"
import { isPositiveSafeInteger } from "../util/integers.ts"
import { jsonOrNothing } from "../util/json.ts"
import { readBody } from "../util/read-body.ts"
import { callEndpoint, type Endpoint, isRedirect, REDIRECTED, UNREACHABLE } from "./endpoint.ts"

const MAX_LIST_BYTES = 32 * 1024 * 1024
const PROVIDER_ID = "zodezidez"

/** In tokens. */
export interface Limits {
  readonly context: number
  readonly output: number
}

export interface Model extends Limits {
  readonly id: string
  /** Set for a model that takes other input only. */
  readonly isBlind?: true
}

type Entry = Readonly<Record<string, any>>

export class KeyRefusedError extends Error {}
class NotFoundError extends Error {}

/** Each server has its own name for it. llama.cpp also tells for how much a model was trained, which is often more. */
const contextOf = ({ context_length, max_model_len, context_window, max_context_length, meta }: Entry) =>
  [context_length, max_model_len, context_window, max_context_length, meta?.n_ctx].find(isPositiveSafeInteger)

/** Only where it is told: most servers don't list what their models take. */
const isBlind = ({ architecture }: Entry) => {
  const inputs: unknown = architecture?.input_modalities
  return Array.isArray(inputs) && inputs.length > 0 && !inputs.includes("image")
}

const parseModelList = (body: unknown, fallback: Limits): Model[] => {
  const entries: unknown = isPlainObject(body) ? body.data : body
  const models = new Map<string, Model>()
  for (const entry of Array.isArray(entries) ? entries : []) {
    const id = typeof entry?.id === "string" ? entry.id.trim() : ""
    if (!id || models.has(id)) continue
    const context = contextOf(entry) ?? fallback.context
    const output = Math.max(1, Math.min(fallback.output, Math.floor(context / 4)))
    models.set(id, { id, context, output, ...(isBlind(entry) && { isBlind: true }) })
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

const readModels = async (endpoint: Endpoint, fallback: Limits, signal: AbortSignal) => {
  const { status, body } = await ask(endpoint, signal)
  if (status === 401 || status === 403) {
    throw new KeyRefusedError(endpoint.key ? "Сервер моделей не принял ключ." : "Сервер моделей требует ключ.")
  }
  if (isRedirect(status)) throw new Error(REDIRECTED)
  if (status >= 400) {
    const Failure = status === 404 ? NotFoundError : Error
    throw new Failure(`Сервер не отдал список моделей (${status}). Проверьте адрес.`)
  }
  const models = parseModelList(jsonOrNothing(body), fallback)
  if (models.length === 0) throw new Error("Сервер не назвал ни одной модели. Проверьте адрес и что модели загружены.")
  return { endpoint, models }
}

/**
 * Fails with a reason for the user. The endpoint comes back with "/v1" added when only that lists models: some servers
 * answer any other address with a success.
 */
export const discoverModels = async (given: Endpoint, fallback: Limits, signal: AbortSignal) => {
  try {
    return await readModels(given, fallback, signal)
  } catch (reason) {
    return readModels({ ...given, address: `${given.address}/v1` }, fallback, signal).catch((other) => {
      throw reason instanceof NotFoundError || other instanceof KeyRefusedError ? other : reason
    })
  }
}

const feedModel = ({ id, context, output, isBlind }: Model) => ({
  id,
  name: id,
  release_date: "",
  attachment: true,
  reasoning: false,
  temperature: false,
  tool_call: true,
  ...(wantsThoughts(id) && { interleaved: "reasoning_content" }),
  modalities: { input: isBlind ? ["text"] : ["text", "image"], output: ["text"] },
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
