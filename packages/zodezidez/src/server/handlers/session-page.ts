// One page of the sessions of all projects. The cursor is an update time, so a page never ends among sessions that share
// one: the next page would skip the rest of them.
import { Effect } from "effect"
import type * as Session from "../../session/session.ts"
import type { ListGlobalInput } from "../../session/store/list.ts"

export const sessionPage = Effect.fnUntraced(function* (
  { listGlobal }: Pick<Session.Interface, "listGlobal">,
  { limit = 100, ...filter }: ListGlobalInput,
) {
  const found = yield* listGlobal({ ...filter, limit: limit + 1 })
  const sessions = found.slice(0, limit)
  const last = sessions.at(-1)?.time.updated
  const next = found[limit]?.time.updated
  if (last === undefined || next === undefined) return { sessions, cursor: undefined }
  if (next !== last) return { sessions, cursor: last }

  const whole = yield* listGlobal({ ...filter, start: last, limit: Number.MAX_SAFE_INTEGER })
  const older = yield* listGlobal({ ...filter, cursor: last, limit: 1 })
  return { sessions: whole, cursor: older.length > 0 ? last : undefined }
})
