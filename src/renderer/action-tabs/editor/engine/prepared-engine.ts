// The engine with its workers, languages and themes. These are settings of the whole page, made once, on loading.
import * as engine from "monaco-editor/editor"
import "monaco-editor/features/register.all"
import "./basic-languages.ts"
import * as css from "monaco-editor/languages/features/css/register"
import * as html from "monaco-editor/languages/features/html/register"
import * as json from "monaco-editor/languages/features/json/register"
import * as typescript from "monaco-editor/languages/features/typescript/register"
import { defineLightCodeTheme } from "./themes.ts"
import { tomlTokens } from "./toml.ts"
import { editorWorkerFor } from "./workers.ts"

/** A service sees one file without its project, so most of what it would underline is right. */
function disableEditorValidation() {
  for (const defaults of [typescript.typescriptDefaults, typescript.javascriptDefaults]) {
    defaults.setDiagnosticsOptions({
      noSemanticValidation: true,
      noSyntaxValidation: true,
      noSuggestionDiagnostics: true,
    })
  }
  for (const defaults of [css.cssDefaults, css.scssDefaults, css.lessDefaults]) {
    defaults.setOptions({ ...defaults.options, validate: false })
  }
  html.htmlDefaults.setModeConfiguration({ ...html.htmlDefaults.modeConfiguration, diagnostics: false })
  json.jsonDefaults.setDiagnosticsOptions({ ...json.jsonDefaults.diagnosticsOptions, validate: false })
}

globalThis.MonacoEnvironment = { getWorker: (_id, label) => editorWorkerFor(label) }
disableEditorValidation()
engine.languages.register({ id: "toml" })
engine.languages.setMonarchTokensProvider("toml", tomlTokens)
defineLightCodeTheme(engine)
// By itself, Tab takes only a suggestion that is selected.
engine.editor.addKeybindingRule({
  keybinding: engine.KeyCode.Tab,
  command: "focusAndAcceptSuggestion",
  when: "textInputFocus && suggestWidgetVisible && !suggestWidgetHasFocusedSuggestion",
})

// A font arrives only once it is first used, after the engine has measured its stand-in.
document.fonts.addEventListener("loadingdone", () => engine.editor.remeasureFonts())

export { engine }
