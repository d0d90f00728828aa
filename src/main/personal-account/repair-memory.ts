// The attempts at a chat request, each with the repairs that the model's refusals have asked for. They are remembered
// while the app runs, so that a model refuses once and not in every step.
import { jsonOrNothing } from "../util/json.ts"
import type { ChatRequest } from "./chat-request.ts"
import { type Repair, repairs } from "./repairs.ts"

export const createRepairMemory = () => {
  const known = new Map<string, ReadonlySet<Repair>>()

  return (model: string, request: ChatRequest) => {
    const remembered = (): ReadonlySet<Repair> => known.get(model) ?? new Set()
    let chosen = remembered()
    let tried = chosen
    return {
      body: () => {
        const changes = repairs.filter((repair) => chosen.has(repair)).map(({ change }) => change)
        return JSON.stringify(changes.reduce((result, change) => change(result), request))
      },
      /** Whether there is a repair to try after this refusal. */
      repair: (refusal: string) => {
        // Written anew, JSON has no escapes within words and no line breaks between its values.
        const words = JSON.stringify(jsonOrNothing(refusal)) ?? refusal
        const fitting = new Set(repairs.filter((repair) => repair.refusal.test(words)))
        const [next] = fitting.difference(tried)
        if (!next) return false
        // One that the model asks for again has not helped.
        chosen = chosen.difference(fitting).union(new Set([next]))
        tried = tried.union(chosen)
        return true
      },
      /** Another request may have taught more meanwhile. */
      succeed: () => void known.set(model, remembered().union(chosen)),
    }
  }
}
