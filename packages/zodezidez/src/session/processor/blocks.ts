// The texts and the reasoning of one message while they stream in. Clients follow every piece; the whole of a block is
// stored when it ends.
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import { PartID } from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import type * as Plugin from "../../plugin/index.ts"
import { closePart } from "../message/interrupted.ts"
import type * as Session from "../session.ts"

type Block = SessionV1.TextPart | SessionV1.ReasoningPart
type Event<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>
type BlockEvent = Event<
  "text-start" | "text-delta" | "text-end" | "reasoning-start" | "reasoning-delta" | "reasoning-end"
>

/** One text is open at a time. */
const TEXT = "text"
/**
 * Texts share one key whatever their id, while reasoning is kept apart by id: a reasoning event
 * with id "a" gives "reasoning:a", a text event with id "a" just "text".
 */
const keyOf = ({ type, id }: BlockEvent) => (type.startsWith("text") ? TEXT : `reasoning:${id}`)

/**
 * Without provider metadata this is an empty object, so spreading it over a block keeps the
 * metadata that an earlier event brought.
 */
const metadata = ({ providerMetadata }: BlockEvent) => (providerMetadata ? { metadata: providerMetadata } : {})

export const make = (
  session: Session.Interface,
  plugin: Plugin.Interface,
  message: Pick<SessionV1.Assistant, "id" | "sessionID">,
) => {
  const { sessionID, id: messageID } = message
  const open = new Map<string, Block>()

  // Does nothing for a key that isn't open. The entry is removed only after its part has been
  // stored.
  const finish = Effect.fnUntraced(function* (key: string) {
    const block = open.get(key)
    if (block) yield* session.updatePart(closePart(block, Date.now()))
    open.delete(key)
  })

  return {
    start: Effect.fnUntraced(function* (event: Event<"text-start" | "reasoning-start">) {
      const key = keyOf(event)
      // A repeated start of open reasoning is ignored and its text goes on growing, whereas a new
      // text first ends the one that is open.
      if (key !== TEXT && open.has(key)) return
      yield* finish(key)
      const block: Block = {
        id: PartID.ascending(),
        sessionID,
        messageID,
        type: event.type === "text-start" ? "text" : "reasoning",
        text: "",
        time: { start: Date.now() },
        ...metadata(event),
      }
      open.set(key, block)
      yield* session.updatePart(block)
    }),

    append: (event: Event<"text-delta" | "reasoning-delta">): Effect.Effect<void> => {
      const key = keyOf(event)
      const block = open.get(key)
      if (!block) return Effect.void
      // The map gathers the whole text while only the new piece is sent on: after "Hel" and "lo"
      // it holds "Hello", and the second delta is "lo".
      open.set(key, { ...block, text: block.text + event.text, ...metadata(event) })
      return session.updatePartDelta({ sessionID, messageID, partID: block.id, field: "text", delta: event.text })
    },

    end: Effect.fnUntraced(function* (event: Event<"text-end" | "reasoning-end">) {
      const key = keyOf(event)
      const block = open.get(key)
      if (!block) return
      const ids = { sessionID, messageID, partID: block.id }
      // Only texts pass through the plugins, which may replace the wording. The block stays open
      // meanwhile, so `close` can still store the text as it arrived if this is interrupted.
      const { text } =
        event.type === "text-end"
          ? yield* plugin.trigger("experimental.text.complete", ids, { text: block.text })
          : block
      // `finish` reads the block from the map, so the final text has to be there first.
      open.set(key, { ...block, text, ...metadata(event) })
      yield* finish(key)
    }),

    finishReasoning: Effect.suspend(() =>
      Effect.forEach(
        [...open.keys()].filter((key) => key !== TEXT),
        finish,
        { discard: true },
      ),
    ),

    /** For blocks whose parts are gone. */
    forget: () => open.clear(),

    /** Keeps what has arrived. */
    close: Effect.suspend(() => Effect.forEach([...open.keys()], finish, { discard: true })),
  }
}
