// The release note of the running version, on show until the user has dismissed it once.
import { desktopApi } from "../../state/desktop-api.ts"
import { Latest } from "../../state/latest.ts"
import { releaseNotesSeen } from "../../state/release-notes-seen.ts"
import { type ReleaseNote, releaseNotes } from "./release-notes.ts"

export class ReleaseNotice {
  note = $state.raw<ReleaseNote>()
  readonly #loads = new Latest()

  async load() {
    const isCurrent = this.#loads.begin()
    const version = await desktopApi.getAppVersion().catch(() => "")
    if (!isCurrent() || releaseNotesSeen.hasSeen(version)) return
    this.note = releaseNotes.find((note) => note.version === version)
  }

  clear() {
    this.#loads.invalidate()
    this.note = undefined
  }

  dismiss = () => {
    if (this.note) releaseNotesSeen.markSeen(this.note.version)
    this.clear()
  }
}
