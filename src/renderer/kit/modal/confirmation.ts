/** The text field that a `ConfirmationDialog` may ask to have filled in, and the numbering of the dialogs. */

export interface ConfirmationInput {
  label: string
  /** Fixed text shown before the typed text; not part of the value. */
  prefix?: string
  placeholder?: string
  maxLength?: number
  hint?: string
  /** Gets the trimmed text. */
  validate?: (text: string) => boolean
  validationMessage?: string
  /** Turns on the line that previews the resulting branch name. */
  previewPrefix?: string
}

export interface ConfirmationDetail {
  label: string
  value: string
}

let instances = 0

export function nextConfirmationNumber(): number {
  instances += 1
  return instances
}
