// The app version whose release notes the user dismissed.
import { PersistedValue } from "./persisted.svelte.ts"

const maxVersionLength = 64

/**
 * An absent key gives text that `JSON.parse` throws on, which counts as the default.
 */
const seenVersion = new PersistedValue("velto.release-notes.seen-version.v1", "", (text) => {
  const stored: unknown = JSON.parse(text)
  return typeof stored === "string" && stored.length <= maxVersionLength ? stored : undefined
})

export const releaseNotesSeen = {
  // Only the very same text counts: any other version, older or newer, is unseen.
  hasSeen: (version: string) => seenVersion.value === version,
  markSeen(version: string) {
    seenVersion.value = version
  },
}
