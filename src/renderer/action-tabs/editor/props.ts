// The properties of `CodeEditor`.
export interface CodeEditorProps {
  /** Bindable: every edit is written back. */
  content?: string
  /** Another key is another document, with its own undo history. By default made of `path` and `language`. */
  documentKey?: string
  language?: string
  path?: string
  dirty?: boolean
  saving?: boolean
  readOnly?: boolean
  image?: { mime: string; dataUrl: string } | undefined
  save?: (text: string) => unknown
}
