// The message list of the SDK family, as far as shaping reads it. Both the lists that callers write and the prompts that
// the SDK makes of them fit.

/** Options by the key under which an SDK package looks for its own. */
export type KeyedOptions = Readonly<Record<string, any>>

export interface Part {
  readonly type: string
  readonly providerOptions?: KeyedOptions | undefined
  readonly [field: string]: any
}

export interface Message {
  readonly role: string
  readonly content: string | ReadonlyArray<Part>
  readonly providerOptions?: KeyedOptions | undefined
}

export type Messages = ReadonlyArray<Message>

/** Leaves messages whose content is a text as they are. */
export const mapParts = (message: Message, change: (part: Part) => Part): Message =>
  typeof message.content === "string" ? message : { ...message, content: message.content.map(change) }

/** The SDK matches these by their own ids, so their options are never touched. */
export const isApproval = ({ type }: Part) => type === "tool-approval-request" || type === "tool-approval-response"
