// A section's side of the guard against losing unsaved changes.
import { onDestroy } from "svelte"
import { unsavedEdits } from "../state/unsaved-edits.svelte.ts"
import { whenChanged } from "../state/when-changed.svelte.ts"

/** Call it while the section starts: it reports every change of the flag, and false when the section goes. */
export function reportDirty(isDirty: () => boolean, report: (dirty: boolean) => void) {
  whenChanged(isDirty, (dirty) => report(dirty))
  unsavedEdits.watch(isDirty)
  onDestroy(() => report(false))
}
