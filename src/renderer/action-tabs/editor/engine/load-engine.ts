// The way to the editor's engine. It weighs megabytes, so nothing else imports it but for its types.
import type * as Engine from "monaco-editor/editor"

export type EditorEngine = typeof Engine

export async function loadEditorEngine(): Promise<EditorEngine> {
  // The engine reads its texts while its modules are evaluated: loaded any later, they stay English.
  await import("monaco-editor/nls/lang/ru")
  const { engine } = await import("./prepared-engine.ts")
  return engine
}
