// The sign-in form as the browser shows it. It is the first thing a new user fills in, so all but the address and the
// key is folded away.
import { escapeHtml } from "@zodezidez/core/util/escape-html"
import { browserPage, wordmark } from "../util/browser-page.ts"
import { blankFields, type Field, type Fields, type Problem } from "./form.ts"

/**
 * The browser's own `summary` marker is hidden, and the arrow is a 6px box with two borders,
 * rotated by 45 degrees when folded and 135 when open. The last child of `.more` spans both
 * columns, so the order of the fields there matters.
 */
const style = `
/* Hung from the top, so that unfolding moves nothing. */
body { align-items: start; padding-top: max(32px, 50vh - 300px); }
form { display: grid; gap: 16px; }
label { display: block; margin-bottom: 4px; font-weight: 500; }
input, button { width: 100%; height: 32px; border-radius: 8px; font: inherit; }
input {
  padding: 0 10px; border: 1px solid var(--line-control); outline: 0; appearance: textfield;
  background: var(--surface-raised); color: inherit;
}
input::-webkit-inner-spin-button { display: none; }
input:hover { border-color: var(--line-strong); }
input:focus { border-color: var(--accent); box-shadow: 0 0 0 3px var(--accent-soft); }
input[aria-invalid] { border-color: var(--danger); }
input[aria-invalid]:focus { box-shadow: 0 0 0 3px var(--danger-soft); }
button { border: 0; background: var(--accent); color: var(--on-accent); font-weight: 500; cursor: pointer; }
button:hover { background: var(--accent-hover); }
button:active { filter: brightness(0.92); }
:is(button, summary):focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.hint, .problem { margin-top: 6px; font-size: 12px; line-height: 16px; color: var(--text-muted); }
.problem { color: var(--danger); }
.warning { display: block; margin-top: 2px; color: var(--warning); }
.examples { display: grid; grid-template-columns: auto 1fr; gap: 2px 8px; }
.note { grid-column: 1 / -1; margin-top: 4px; }
code { font: 11px / 16px var(--font-code); color: var(--text-secondary); overflow-wrap: anywhere; user-select: all; }
summary {
  display: flex; align-items: center; gap: 8px; width: fit-content; border-radius: 4px;
  color: var(--text-secondary); cursor: pointer; user-select: none;
}
summary::-webkit-details-marker { display: none; }
summary:hover { color: var(--text); }
summary::after { content: ""; width: 6px; height: 6px; border: solid; border-width: 1px 1px 0 0; rotate: 45deg; }
[open] summary::after { rotate: 135deg; translate: 0 -2px; }
.more { display: grid; grid-template-columns: 1fr 1fr; gap: 16px 12px; margin-top: 12px; }
.more > :last-child { grid-column: 1 / -1; }
`

const look = { scheme: "light dark", style } as const

/**
 * Goes into the page as markup, unescaped. The 32768 equals `LEAST_CONTEXT` in curation.ts, below
 * which a model is ranked last, so the two should change together. A click on a `code` element
 * selects the whole of it, ready to copy.
 */
const examples = `<span class="examples">
<span>Пример локального:</span><code>http://localhost:11434/v1</code>
<span>Пример облачного:</span><code>https://api.openai.com/v1</code>
<span class="note">Агенту нужен контекст не меньше 32768 токенов. Ollama берёт его из <code>OLLAMA_CONTEXT_LENGTH</code>,
LM Studio — из «Context Length» в настройках загрузки модели: то же число укажите в «Дополнительно», в поле «Контекст».</span>
</span>`

const keyHint = (isDurable: boolean) =>
  `Оставьте пустым, если серверу ключ не нужен. ${
    isDurable
      ? "Он хранится на этом компьютере в зашифрованном виде."
      : '<span class="warning">Системное хранилище ключей недоступно: вход действует до закрытия приложения.</span>'
  }`

interface FormState {
  readonly fields: Fields
  /**
   * Absent when the form is first shown; after a failed check it names the one field to mark.
   */
  readonly problem?: Problem
  /** Whether a sign-in outlasts the run of the app. */
  readonly isDurable: boolean
}

export const formPage = ({ fields, problem, isDurable }: FormState) => {
  // `label`, `attributes` and `hint` are inserted as they are and must stay fixed markup. Only the
  // field's value and the problem's message are escaped, since those can hold what the user or the
  // endpoint wrote.
  const field = (name: Field, label: string, attributes: string, hint: string) => {
    const isWrong = problem?.field === name
    // The key is not written back into the page, so after a problem with any field it has to be
    // typed again.
    const value = name === "key" ? "" : escapeHtml(fields[name])
    // Exactly one field takes the focus: the one with the problem, or else the first that still
    // needs filling in. With an address remembered from before that is the key, on a blank form
    // the address.
    const focus = name === (problem?.field ?? (fields.address ? "key" : "address")) ? " autofocus" : ""
    return `<div>
<label for="${name}">${label}</label>
<input id="${name}" name="${name}" value="${value}" ${attributes} spellcheck="false" autocomplete="off"
 aria-describedby="${name}-hint"${isWrong ? ' aria-invalid="true"' : ""}${focus}>
<div id="${name}-hint">
${isWrong ? `<p class="problem" role="alert">${escapeHtml(problem.message)}</p>` : ""}<p class="hint">${hint}</p>
</div>
</div>`
  }
  // The form is `novalidate`, so the browser does not enforce `min` or `required`; `connect` makes
  // the checks and words the messages.
  const size = 'type="number" min="1"'
  // Opens the folded part when it holds a problem or a value other than the default, which would
  // otherwise go unseen. A context of "32768" against the default "128000" opens it; untouched
  // defaults leave it closed.
  const isUnfolded = (["context", "output", "speech"] as const).some(
    (name) => name === problem?.field || fields[name] !== blankFields[name],
  )
  // The form has no `action`, so it posts to the page's own URL. That keeps `state`,
  // `code_challenge` and `redirect_uri` in the query, where `serveForm` checks them again for the
  // POST.
  return browserPage(
    `${wordmark}
<form class="card" method="post" novalidate>
<header>
<h1>Подключите сервер моделей</h1>
<p>Агент будет работать с моделями вашего сервера: подойдёт любой, совместимый с OpenAI API.</p>
</header>
${field("address", "Адрес сервера", 'type="url" required', examples)}
${field("key", "Ключ API", 'type="password"', keyHint(isDurable))}
<details${isUnfolded ? " open" : ""}>
<summary>Дополнительно</summary>
<div class="more">
${field("context", "Контекст, токенов", size, "Если сервер не сообщит.")}
${field("output", "Длина ответа, токенов", size, "До четверти контекста.")}
${field("speech", "Модель распознавания речи", 'type="text"', "Нужна только для голосового ввода.")}
</div>
</details>
<button>Войти</button>
</form>`,
    look,
  )
}

/** In place of the form, for whoever may not fill it in. */
export const refusalPage = (message: string) =>
  browserPage(`${wordmark}<div class="card"><h1>Не удалось войти</h1><p>${escapeHtml(message)}</p></div>`, look)
