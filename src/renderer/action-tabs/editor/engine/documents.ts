// How the engine knows a document: its language and its identity.
import type { EditorEngine } from "./load-engine.ts"

/** Only those that the engine calls otherwise. It shows a language that it lacks as plain text. */
const EDITOR_LANGUAGES = new Map([
  ["bash", "shell"],
  ["image", "plaintext"],
  ["protobuf", "proto"],
  ["svelte", "html"],
  ["svg", "xml"],
  ["text", "plaintext"],
])

export const editorLanguageFor = (language: string) => EDITOR_LANGUAGES.get(language) ?? language

function editorDocumentUri({ Uri }: EditorEngine, path: string) {
  const pieces = path.replace(/^[a-z]:/i, "").split(/[\\/]/)
  return Uri.parse(`file:///${pieces.filter(Boolean).map(encodeURIComponent).join("/") || "untitled"}`)
}

let documents = 0

/** Two tabs may show the same path, and the engine throws on equal identities: a query tells them apart. */
export function createDocument(engine: EditorEngine, text: string, editorLanguage: string, path: string) {
  const uri = editorDocumentUri(engine, path).with({ query: String(++documents) })
  return engine.editor.createModel(text, editorLanguage, uri)
}
