// The overlay and the reducer together, as the router drives them.
import { beforeEach, describe, expect, test, vi } from "vitest"
import type { ChatBlock } from "../../../bridge/records/chat.ts"
import { createLiveChat } from "../../testing/live-chat.ts"
import { assistantMessage, compactionBlock, textBlock, toolBlock, userMessage } from "../../testing/records.ts"
import type { HistoryMergeOptions } from "../chat-presentation.ts"
import type { PresentedMessage } from "../presented-message.ts"

/**
 * Callbacks that wait for a frame, by handle. Nothing runs them on its own, so a test sees the
 * list before a frame and, after `nextFrame`, behind it.
 */
const frames = new Map<number, () => void>()
let live: ReturnType<typeof createLiveChat>

beforeEach(() => {
  let handle = 0
  frames.clear()
  // `Map.set` answers the map, which is truthy, so the expression yields the new handle, counted
  // from 1.
  vi.stubGlobal("requestAnimationFrame", (work: () => void) => frames.set(++handle, work) && handle)
  vi.stubGlobal("cancelAnimationFrame", (id: number) => frames.delete(id))
  live = createLiveChat()
})

/**
 * The map is emptied before the callbacks run, so a frame requested by one of them waits for the
 * next call instead of being lost.
 */
function nextFrame() {
  const due = [...frames.values()]
  frames.clear()
  for (const work of due) work()
}

const role = { type: "message-role", messageID: "m", role: "assistant" } as const
const delta = (text: string, messageID = "m") =>
  ({ type: "assistant-delta", messageID, partID: "p", partType: "text", delta: text }) as const
const part = (block: ChatBlock, messageID = "m") => ({ type: "message-part", messageID, block }) as const
const removal = (partID: string) => ({ type: "message-part-removed", messageID: "m", partID }) as const
const texts = () => live.chat.messages.map(({ text }) => text)
const blockIDs = () => live.chat.messages.flatMap(({ blocks }) => blocks.map(({ id }) => id))

describe("streaming", () => {
  test("text waits for its role, then replaces only its own message", () => {
    const prompt = userMessage("u", "Вопрос")
    live.chat.messages = [prompt]
    // The overlay records this delta, but the reducer draws nothing while the role is unknown. The
    // role event then renders the recorded "От", and the next delta grows it.
    live.push(delta("От"))
    expect(texts()).toEqual(["Вопрос"])
    live.push(role, delta("вет"))
    expect(live.chat.messages[1]).toMatchObject({ text: "Ответ", pending: true, renderKey: "m" })
    expect(live.chat.messages[0]).toBe(prompt)
  })

  test("a removed part ignores late deltas and comes back only whole", () => {
    // The removal leaves the message in place with no blocks, hence one empty text. The overlay
    // remembers the removed id and skips its deltas until a whole part clears that mark.
    live.push(role, delta("старое"), removal("p"), delta("позднее"))
    expect(texts()).toEqual([""])
    live.push(part(textBlock("p", "новое")))
    expect(texts()).toEqual(["новое"])
  })

  test("a tool block is drawn once in a frame, in its newest state, and removed in one", () => {
    // The queue holds only part ids, so both events make one entry, and the frame reads the newer
    // block from the overlay.
    live.push(role, part(toolBlock("t", "bash", { status: "running" })), part(toolBlock("t", "bash")))
    expect(live.chat.messages).toEqual([])
    nextFrame()
    expect(live.chat.messages[0]?.blocks).toEqual([toolBlock("t", "bash")])
    live.push(removal("t"))
    nextFrame()
    expect(blockIDs()).toEqual([])
  })

  test("steps keep their order while no frame comes", () => {
    // The text of "next" is drawn at once. Before a new block is added, the waiting tool is
    // flushed, otherwise "next" would be listed ahead of "m".
    live.push(role, part(toolBlock("t", "bash")), { ...role, messageID: "next" }, delta("Дальше", "next"))
    nextFrame()
    expect(blockIDs()).toEqual(["t", "p"])
  })
})

describe("compaction", () => {
  // `parentID` sends the text of "s" into the compaction block of "m"; "s" gets no row of its own.
  const summaryRole = { ...role, messageID: "s", summary: true, parentID: "m" } as const
  const summaryLength = () =>
    live.chat.messages[0]?.blocks.map((block) => block.type === "compaction" && block.summary.length)

  test("400 characters of summary show as 160, 160 and 80 in three frames", () => {
    live.push(part(compactionBlock("c")), summaryRole, delta("я".repeat(400), "s"))
    for (const length of [0, 160, 320, 400]) {
      expect(summaryLength()).toEqual([length])
      nextFrame()
    }
    expect(frames.size).toBe(0)
  })

  test("a finished summary shows at once, and a late running copy does not undo it", () => {
    // The completed role settles the summary with the whole text the overlay holds, so no frame is
    // needed for the 400 characters.
    live.push(part(compactionBlock("c")), summaryRole, delta("я".repeat(400), "s"), { ...summaryRole, completed: true })
    live.push(part(compactionBlock("c")))
    expect(summaryLength()).toEqual([400])
    expect(live.chat.messages).toMatchObject([{ pending: false, blocks: [{ status: "completed" }] }])
    expect(live.settledCompactions).toEqual(["m"])
  })

  test("an outcome that comes before its compaction is kept for it", () => {
    // The role comes first because it links "s" to "m". With no row for "m" yet, text and status
    // are held back, and the settled callback fires only once the block arrives.
    live.push(
      summaryRole,
      part(textBlock("p", "Итог"), "s"),
      { ...summaryRole, failed: true },
      part(compactionBlock("c")),
    )
    expect(live.chat.messages).toMatchObject([{ pending: false, blocks: [{ status: "error", summary: "Итог" }] }])
    expect(live.settledCompactions).toEqual(["m"])
  })

  test("a continuation closes the compaction and shows as a prompt", () => {
    const continuation: ChatBlock = { ...textBlock("p", "Продолжай"), synthetic: true, compactionContinuation: true }
    live.push(part(compactionBlock("c")), part(continuation, "next"))
    expect(live.chat.messages).toMatchObject([
      { completed: true, pending: false, blocks: [{ status: "completed" }] },
      { role: "user", text: "Продолжай" },
    ])
  })
})

describe("a history snapshot", () => {
  const stored = (text: string) => [assistantMessage("m", [textBlock("p", text)])]
  // `options` is spread last, so a test can override these defaults.
  const merge = (history: PresentedMessage[], options: HistoryMergeOptions) =>
    live.presentation.applyHistorySnapshot(
      live.ref,
      history,
      { replace: true, appendDeltas: true, discardAbsent: true, ...options },
      (messages) => messages,
    )

  test.each([
    ["behind", "Hello wor", "Hello world", "", "Hello world"],
    ["overlapping", "Hello wor", "world", "!", "Hello world!"],
    ["apart", "abc", "xyz", "", "abcxyz"],
    ["ahead", "Hello world", "Hello wor", "", "Hello world"],
    ["ahead, and the stream catches up", "Hello world", "Hello wor", "l|d and| on", "Hello world and on"],
  ])("that is %s shows each word once", (_name, history, streamed, later, expected) => {
    live.push(role, delta(streamed))
    // The checkpoint is taken after the delta, so by revision alone the snapshot would win;
    // `preserveLiveParts` makes the two texts merge instead.
    merge(stored(history), { since: live.presentation.checkpoint(), preserveLiveParts: true })
    // In the last row "l" makes the stream "Hello worl", which the shown text already covers. "d
    // and" makes it "Hello world and", which takes over, and " on" is then simply appended. An
    // empty `later` still sends one empty delta, which must change nothing.
    live.push(...later.split("|").map((text) => delta(text)))
    expect(texts()).toEqual([expected])
  })

  test("wins over what came before its request and loses to what came after", () => {
    live.push(role, part(textBlock("p", "до")), { ...role, messageID: "gone" }, delta("исчезло", "gone"))
    merge(stored("история"), { since: live.presentation.checkpoint() })
    expect(texts()).toEqual(["история"])

    // Taken before the events below, so their revisions are higher: "после" beats the stored text,
    // and "new" survives although the history lacks it.
    const since = live.presentation.checkpoint()
    live.push(part(textBlock("p", "после")), { ...role, messageID: "new" }, delta("новое", "new"))
    merge(stored("история"), { since })
    expect(texts()).toEqual(["после", "новое"])

    // The removal is also newer than `since`, so the snapshot cannot bring the part back.
    live.push(removal("p"))
    merge(stored("история"), { since })
    expect(texts()).toEqual(["", "новое"])
  })

  test("is continued by deltas that came while it was loading", () => {
    live.push(role, delta(" и конец"))
    // Revisions start at 1, so with `since: 0` every recorded event counts as newer. The part is
    // known only from deltas, so the stored text is put in front of it.
    merge(stored("Начало"), { since: 0 })
    expect(texts()).toEqual(["Начало и конец"])
  })

  test("that says nothing new leaves the same objects", () => {
    const [first] = merge(stored("Ответ"), { since: 0 })
    expect(merge(stored("Ответ"), { since: 0 })[0]).toBe(first)
  })

  test("with a finished compaction is not undone by late events of its request", () => {
    const history = [assistantMessage("m", [compactionBlock("c", { status: "completed", summary: "Итог" })])]
    merge(history, { since: 0 })
    // Both events are refused by the overlay: the role because the entry holds a settled
    // compaction, the block because it is a running copy of that same one.
    live.push({ ...role, role: "user" }, part(compactionBlock("c")))
    expect(live.presentation.entry(live.ref, "m")).toMatchObject({ role: "assistant", parts: history[0]?.blocks })
  })
})
