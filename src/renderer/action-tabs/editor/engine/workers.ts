// The engine's background workers. A worker's code is fetched when it starts.
import EditorWorker from "monaco-editor/editor/editor.worker?worker"
import CssWorker from "monaco-editor/languages/features/css/css.worker?worker"
import HtmlWorker from "monaco-editor/languages/features/html/html.worker?worker"
import JsonWorker from "monaco-editor/languages/features/json/json.worker?worker"
import TypeScriptWorker from "monaco-editor/languages/features/typescript/ts.worker?worker"

/**
 * Each call starts a new worker and keeps no reference to it, so the caller owns it. Labels are
 * compared exactly, case included.
 */
export function editorWorkerFor(label: string): Worker {
  if (label === "json") return new JsonWorker()
  if (["css", "scss", "less"].includes(label)) return new CssWorker()
  if (["html", "handlebars", "razor"].includes(label)) return new HtmlWorker()
  if (["typescript", "javascript"].includes(label)) return new TypeScriptWorker()
  // Every other label ends here, so a language without a service of its own still gets a worker.
  return new EditorWorker()
}
