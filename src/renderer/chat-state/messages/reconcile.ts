// The merge of a history snapshot, which holds only the newest messages, with the list that the page shows.
import type { PresentedMessage } from "../presented-message.ts"
import { hasVisibleContent, isBillingNotice, isUnpaidAnswer, withCompactionStatus } from "./content.ts"
import { mapChanged } from "./identity.ts"
import { findTurnAssistantMessage, findTurnUserMessage, isAssistant } from "./turn.ts"

type Messages = readonly PresentedMessage[]

/**
 * For a run that is over. The snapshot's copies replace the page's and keep their rows; what the snapshot lacks
 * (older pages, the early steps of a long turn, unsent prompts) keeps its place.
 */
export function reconcileLocalMessages(
  local: Messages,
  snapshot: Messages,
  pendingAssistantID = "",
  pendingUserID = "",
): PresentedMessage[] {
  const localByID = new Map(local.map((message) => [message.id, message]))
  const prompt = localByID.get(pendingUserID)
  const answer = localByID.get(pendingAssistantID)
  // A message that the page shows in its own right is an earlier turn's, even when it says the same as the prompt.
  const unseen = snapshot.filter(({ id }) => id === prompt?.id || !localByID.has(id))
  const serverPrompt = prompt && findTurnUserMessage(unseen, prompt)
  const serverAnswer =
    answer && !snapshot.some(({ id }) => id === answer.id) ? findTurnAssistantMessage(unseen, prompt) : undefined

  const merged = snapshot.map((message) => {
    const isPrompt = message === serverPrompt
    const row = isPrompt ? prompt : message === serverAnswer ? answer : localByID.get(message.id)
    if (!row) return message
    const content = isPrompt && !hasVisibleContent(message) && { text: row.text, blocks: row.blocks }
    return { ...carryCompactionState(message, row), ...content, ...(row.renderKey && { renderKey: row.renderKey }) }
  })

  const answered = prompt && !serverPrompt && answersAreIn(snapshot, prompt, local)
  const waiting = prompt?.source && !serverPrompt && !answered ? [prompt] : []
  const kept = local.flatMap((message) => {
    if (message === answer && !snapshot.some(({ id }) => id === message.id)) return []
    if (message !== prompt) return message.pending ? { ...message, pending: false } : message
    if (serverPrompt) return { ...message, id: serverPrompt.id }
    return waiting.length > 0 ? [] : withoutSource(message)
  })
  return billingLast([...keepPlaces(kept, merged), ...waiting])
}

/** `snapshot` with the prompts and notices of `local` that no history holds yet, each in its place. */
export function keepLocalMessages(local: Messages, snapshot: Messages): PresentedMessage[] {
  const ids = new Set(snapshot.map(({ id }) => id))
  const kept = local.filter((message) => ids.has(message.id) || message.source)
  return billingLast(keepPlaces(kept, snapshot))
}

/** A compaction that the page saw settle stays settled, and keeps its summary, against a slightly older snapshot. */
function carryCompactionState(server: PresentedMessage, local: PresentedMessage | undefined): PresentedMessage {
  const blocks = mapChanged(server.blocks, (block) => {
    if (block.type !== "compaction") return block
    const seen = local?.blocks.find(({ id }) => id === block.id)
    if (seen?.type !== "compaction") return block
    const status = block.status === "running" ? seen.status : block.status
    return withCompactionStatus(block, block.summary || seen.summary, status)
  })
  return blocks === server.blocks ? server : { ...server, blocks }
}

/** Whether the turn was so long that the snapshot begins after its prompt. */
function answersAreIn(snapshot: Messages, prompt: PresentedMessage, local: Messages) {
  const ids = new Set(snapshot.map(({ id }) => id))
  const newestShared = local.findLastIndex(({ id }) => ids.has(id))
  if (newestShared >= 0) return newestShared > local.indexOf(prompt)
  // The page saw none of these steps: the event stream was down.
  return prompt.source === "admitted" && snapshot[0] !== undefined && isAssistant(snapshot[0])
}

/**
 * Each message that only `local` has follows the shared message that it followed there, or goes in front. With nothing
 * shared, the history has come late, and a prompt that the host has not accepted is newer than all of it.
 */
function keepPlaces(local: Messages, snapshot: Messages) {
  const followers = new Map(snapshot.map(({ id }): [string, PresentedMessage[]] => [id, []]))
  const front: PresentedMessage[] = []
  let place = front
  for (const message of local) {
    const shared = followers.get(message.id)
    if (shared) place = shared
    else place.push(message)
  }
  const isNewest = ({ source }: PresentedMessage) => place === front && source === "local"
  return [
    ...front.filter((message) => !isNewest(message)),
    ...snapshot.flatMap((message) => [message, ...(followers.get(message.id) ?? [])]),
    ...front.filter(isNewest),
  ]
}

/** Also drops repeated ids: two rows with one key cannot be drawn. */
function billingLast(messages: Messages) {
  const seen = new Set<string>()
  const unique = messages.filter(({ id }) => !seen.has(id) && seen.add(id))
  const others = unique.filter((message) => !isBillingNotice(message))
  return others.some(isUnpaidAnswer) ? others : [...others, ...unique.filter(isBillingNotice)]
}

const withoutSource = ({ source: _source, unsent: _unsent, ...message }: PresentedMessage): PresentedMessage => message
