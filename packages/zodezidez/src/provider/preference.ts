// Which of a provider's models comes first when nobody chose one.
import type { DefaultModelIDs, Info } from "./record.ts"

/** From good to best. Ids with none of these parts come last. */
const priority = ["gpt-5", "claude-sonnet-4", "zodezidez-free", "gemini-3-pro"]

const rank = (id: string) => priority.findIndex((part) => id.includes(part))

export const sort = <M extends { readonly id: string }>(models: ReadonlyArray<M>): Array<M> =>
  models.toSorted(
    ({ id: a }, { id: b }) =>
      rank(b) - rank(a) || Number(b.includes("latest")) - Number(a.includes("latest")) || (a < b ? 1 : a > b ? -1 : 0),
  )

/** The preferred model of each provider that has any. */
export const defaultModelIDs = (providers: Readonly<Record<string, Pick<Info, "models">>>): DefaultModelIDs =>
  Object.fromEntries(
    Object.entries(providers).flatMap(([id, { models }]) => {
      const [first] = sort(Object.values(models))
      return first ? [[id, first.id]] : []
    }),
  )
