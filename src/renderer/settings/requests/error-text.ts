/** The text for a failure: the host's own message when there is one, else the operation's fallback. */
export const settingsErrorText = (failure: unknown, fallback: string) =>
  (failure instanceof Error && failure.message) || fallback
