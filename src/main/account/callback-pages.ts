// What the browser shows when a sign-in comes back to the app.
import type { ServerResponse } from "node:http"
import { escapeHtml } from "@zodezidez/core/util/escape-html"
import { browserPage, wordmark } from "../util/browser-page.ts"

const look = { scheme: "dark", style: ".card { text-align: center; text-wrap: balance; }" } as const

/**
 * Only the text is escaped. The heading goes into the markup as it stands, so it must stay a fixed
 * string.
 */
const card = (heading: string, text: string) => `<div class="card"><h1>${heading}</h1><p>${escapeHtml(text)}</p></div>`

export const failurePage = (message: string) => browserPage(card("Не удалось войти", message), look)

export const successPage = browserPage(
  wordmark + card("Вы успешно вошли", "Авторизация завершена. Вернитесь в Zodez Idez, чтобы продолжить работу."),
  look,
)

/**
 * The policy forbids loading anything and lets only inline styles through, so a script added to
 * these pages would not run. Pass another type for a body that is not HTML.
 */
export const respond = (response: ServerResponse, status: number, body: string, type = "text/html; charset=utf-8") => {
  response.writeHead(status, {
    "Cache-Control": "no-store",
    "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'",
    "Content-Type": type,
    "X-Content-Type-Options": "nosniff",
  })
  response.end(body)
}
