/** What every component of the markdown renderer hands down to the runs of text. */

export interface TextOptions {
  searchQuery?: string
  /** The message is still being streamed. */
  pending?: boolean
  /** Text that is present when a run is first drawn shows at once, without the reveal. */
  settleStreamingText?: boolean
}
