// Whether a provider has had a part in the turn that a session is in. Its user waits for the rest of that.
import { byCreation } from "@zodezidez/schema/order"
import type * as V1 from "@zodezidez/schema/v1/session"

/** Whether the user has asked for something. The engine adds messages of its own, to have the work go on. */
const isRequest = ({ info, parts }: V1.WithParts) =>
  info.role === "user" &&
  parts.some((part) => (part.type === "compaction" ? !part.auto : part.type !== "text" || !part.synthetic))

/** Half an answer counts as well. Takes the history as the model sees it. */
export const hasAnswered = (history: ReadonlyArray<V1.WithParts>, providerID: string): boolean => {
  const messages = history.toSorted((a, b) => byCreation(a.info, b.info))
  return messages
    .slice(messages.findLastIndex(isRequest) + 1)
    .some(
      ({ info, parts }) =>
        info.role === "assistant" && info.providerID === providerID && parts.some(({ type }) => type === "step-start"),
    )
}
