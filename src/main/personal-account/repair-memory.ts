// The attempts at a chat request, each with the repairs that the model's refusals have asked for. What has helped is
// remembered, so that a model refuses once and not in every step, until it refuses the repaired request.
import type { ChatRequest } from "./chat-request.ts"
import { complaintIn } from "./complaint.ts"
import { type Repair, repairs } from "./repairs.ts"

/** By what they change. */
type Chosen = ReadonlyMap<string, Repair>

export const createRepairMemory = () => {
  const known = new Map<string, Chosen>()

  return (model: string, request: ChatRequest) => {
    const remembered: Chosen = known.get(model) ?? new Map()
    let chosen: Chosen = new Map([...remembered].filter(([, repair]) => !repair.isDoubtful?.(request)))
    let tried = new Set(chosen.values())
    let isLearnt = chosen.size === 0
    return {
      body: () => {
        const changes = repairs.filter((repair) => chosen.get(repair.subject) === repair).map(({ change }) => change)
        return JSON.stringify(changes.reduce((result, change) => change(result), request))
      },
      /** Whether there is another request to try after this refusal. */
      repair: (status: number, refusal: string) => {
        const complaint = complaintIn(status, refusal)
        if (complaint === undefined) return false
        const fitting = repairs.filter((repair) => repair.refusal.test(complaint))
        const next = fitting.find((repair) => !tried.has(repair))
        if (next) {
          // One that the model asks for again has not helped.
          const helpful = [...chosen].filter(([, repair]) => !fitting.includes(repair))
          chosen = new Map([...helpful, [next.subject, next]])
          tried.add(next)
          return true
        }
        if (isLearnt) return false
        // The server may have changed since: the request goes out as it was, and what it asks for then is learnt anew.
        isLearnt = true
        chosen = new Map()
        tried = new Set()
        return true
      },
      /** Keeps what this request has learnt. Another may have taught more meanwhile. */
      succeed: () => {
        const now = new Map(known.get(model))
        for (const subject of [...remembered.keys(), ...chosen.keys()]) {
          const repair = chosen.get(subject)
          if (repair === remembered.get(subject)) continue
          if (repair) now.set(subject, repair)
          else now.delete(subject)
        }
        known.set(model, now)
      },
    }
  }
}
