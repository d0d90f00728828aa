// Reads the account's models, for the page's picker and for the limits of the local agent server.
import * as z from "zod"
import type { AccountModel } from "../../bridge/records/account.ts"
import { type AccountService, desktopHeaders, requestAuthentication, successBody } from "./request.ts"

const RADAD_PROVIDER_ID = "zodezidez"
const MODELS_TIMEOUT_MS = 10_000

const word = z.string().trim().min(1)
/**
 * Null or a missing field is accepted, but 0 or 1.5 is not. One such entry fails the whole list,
 * since the array is parsed as a unit.
 */
const size = z.int().positive()

const Entry = z.object({
  id: word,
  providerID: word.nullish(),
  provider_id: word.nullish(),
  name: word.nullish(),
  badge: z.string().trim().nullish(),
  priceMultiplier: z.number().nullish(),
  pricing: z.object({ multiplier: z.number().nullish() }).nullish(),
  contextWindow: size.nullish(),
  maxTokens: size.nullish(),
  reasoningEffort: word.nullish(),
  supportsReasoningEffort: z.array(word).nullish(),
})

const VeltoModelsSchema = z.object({ data: z.array(Entry) })

const toModel = (entry: z.infer<typeof Entry>): AccountModel => {
  const { id, badge, contextWindow, maxTokens, reasoningEffort } = entry
  // `??` keeps a zero: `priceMultiplier` 0 beside `pricing.multiplier` 2 gives 0. The `typeof`
  // test below then keeps that 0 in the model, where a plain truth test would drop it.
  const multiplier = entry.priceMultiplier ?? entry.pricing?.multiplier
  // A default effort survives only if it is among the supported ones: "high" with ["low",
  // "medium"] is dropped, and so is any default without a list.
  const efforts = entry.supportsReasoningEffort ?? []
  return {
    id,
    providerID: entry.providerID ?? entry.provider_id ?? RADAD_PROVIDER_ID,
    name: entry.name ?? id,
    ...(badge && { badge }),
    ...(typeof multiplier === "number" && { multiplier }),
    ...(contextWindow && { contextWindow }),
    ...(maxTokens && { maxTokens }),
    ...(efforts.length > 0 && { supportsReasoningEffort: efforts }),
    ...(reasoningEffort && efforts.includes(reasoningEffort) && { reasoningEffort }),
  }
}

export const parseModels = (body: unknown) => {
  const { data: list } = VeltoModelsSchema.safeParse(body)
  if (!list) throw new Error("Сервис вернул некорректный список моделей")
  return list.data.map(toModel)
}

/**
 * The time limit holds for each attempt. Three attempts of 10 s with pauses of 0.5 s and 1 s can
 * take about 31.5 s before this fails. An aborted `signal` prevents a further attempt.
 */
export const getVeltoModels = async (service: AccountService, token: string, signal?: AbortSignal) => {
  const answer = await requestAuthentication(
    `${service.api}/v1/models?client=desktop`,
    { headers: desktopHeaders(service, token) },
    { retry: true, timeoutMs: MODELS_TIMEOUT_MS, signal },
  )
  return parseModels(successBody(answer, "Не удалось загрузить модели"))
}

export interface ModelLimit {
  readonly id: string
  readonly context: number
  readonly output: number
}

/**
 * A model that lacks either number is left out altogether, so callers never see half a limit.
 */
export const modelLimitsOf = (models: ReadonlyArray<AccountModel>): ModelLimit[] =>
  models.flatMap(({ id, contextWindow: context, maxTokens: output }) =>
    context && output ? [{ id, context, output }] : [],
  )
