// The prices of the model feed as the catalogue lists them: the base prices first, then those of larger contexts.
import type * as Model from "@zodezidez/schema/model"
import type { Cost } from "../../model-feed/record.ts"

const prices = (given: Partial<Cost> | undefined): Model.Cost => ({
  input: given?.input ?? 0,
  output: given?.output ?? 0,
  cache: { read: given?.cache_read ?? 0, write: given?.cache_write ?? 0 },
})

export const cost = (given: Cost | undefined): Array<Model.Cost> => {
  const list = [prices(given)]
  for (const each of given?.tiers ?? []) list.push({ tier: { ...each.tier }, ...prices(each) })
  if (given?.context_over_200k)
    list.push({ tier: { type: "context", size: 200_000 }, ...prices(given.context_over_200k) })
  return list
}

const keyOf = ({ tier }: Model.Cost) => `${tier?.type ?? "base"}:${tier?.size ?? 0}`

/** The override's prices, and the tiers of the base list that it does not price. */
export const mergeCost = (base: Array<Model.Cost>, override: Cost | undefined): Array<Model.Cost> => {
  if (!override) return base
  const [first, ...tiers] = cost(override)
  return [first!, ...new Map([...base.slice(1), ...tiers].map((each) => [keyOf(each), each])).values()]
}
