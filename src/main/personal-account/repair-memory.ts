// The attempts at a chat request, each with the repairs that the model's refusals have asked for. What has helped is
// remembered, so that a model refuses once and not in every step, until it refuses the repaired request.
import type { ChatRequest } from "./chat-request.ts"
import type { Complaint } from "./complaint.ts"
import { type Repair, repairs } from "./repairs.ts"

/** By what they change. */
type Chosen = ReadonlyMap<string, Repair>

const subjects = [...new Set(repairs.map(({ subject }) => subject))]

/** A request that is refused in unknown words is made so many times more. */
const LAST_RESORTS = 3

/** Without what servers number and count in it, such as the place of a message. */
const gistOf = (words: string) => words.replace(/\d+/g, "")

export const createRepairMemory = () => {
  const known = new Map<string, Chosen>()

  return (model: string, request: ChatRequest) => {
    const remembered: Chosen = known.get(model) ?? new Map()
    let chosen = remembered
    let tried = new Set(chosen.values())
    let isLearnt = chosen.size === 0
    let refusals = 0
    let newest: Repair | undefined
    let gist = ""
    const bodyWith = (chosen: Chosen) => {
      const changes = subjects.flatMap((subject) => chosen.get(subject)?.change ?? [])
      return JSON.stringify(changes.reduce((result, change) => change(result), request))
    }

    return {
      body: () => bodyWith(chosen),
      /** Whether there is another request to try after this refusal. */
      repair: ({ words, isTooLong, mayBlameChat }: Complaint) => {
        if (isTooLong) return false
        refusals++
        const refused = bodyWith(chosen)
        const fitting = repairs.filter((repair) => repair.refusal.test(words))
        const isRepeated = gist === gistOf(words)
        gist = gistOf(words)
        // One that the model asks for again, or refuses in the same words, has not helped.
        const helpful = [...chosen].filter(
          ([, repair]) => !fitting.includes(repair) && !(isRepeated && repair === newest),
        )
        /** Nothing to try where the repair was, or would change nothing. */
        const tryWith = (repair: Repair) => {
          if (tried.has(repair)) return false
          const next = new Map([...helpful, [repair.subject, repair]])
          if (bodyWith(next) === refused) return false
          chosen = next
          newest = repair
          tried.add(repair)
          return true
        }
        if (fitting.some(tryWith)) return true
        if (!isLearnt) {
          // The server may have changed since: the request goes out as it was, and what it asks for then is learnt anew.
          isLearnt = true
          chosen = new Map()
          tried = new Set()
          if (bodyWith(chosen) !== refused) return true
        }
        const isKnown = fitting.some((repair) => tried.has(repair))
        if (isKnown || !mayBlameChat || refusals > LAST_RESORTS) return false
        return repairs.some((repair) => repair.isLastResort === true && tryWith(repair))
      },
      /** Keeps what this request has learnt. Another may have taught more meanwhile. */
      succeed: () => {
        const now = new Map(known.get(model))
        for (const subject of new Set([...remembered.keys(), ...chosen.keys()])) {
          const repair = chosen.get(subject)
          const learnt = repair?.learn ? repair.learn(request) : repair
          if (learnt === remembered.get(subject)) continue
          if (learnt) now.set(subject, learnt)
          else now.delete(subject)
        }
        known.set(model, now)
      },
    }
  }
}
