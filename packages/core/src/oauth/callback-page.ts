// The pages that a loopback server answers to the user's browser at the end of an OAuth sign-in. Each is complete in
// itself, because a sign-in may end without a network.
import { escapeHtml } from "../util/escape-html.ts"
import { style } from "./callback-page-style.ts"

/**
 * Written to `data-status`, by which the style sheet picks the icon to show.
 */
type Status = "pending" | "success" | "error"

interface Card {
  readonly status: Status
  readonly headline: string
  /** HTML; everything else is text. */
  readonly message: string
  /**
   * When it is missing or blank, its box is rendered hidden.
   */
  readonly detail?: string | undefined
  readonly footnote: string
}

export interface SuccessOptions {
  /** Whom the user signed in to. */
  readonly provider?: string | undefined
  /**
   * True unless given; false leaves the page without any script.
   */
  readonly autoClose?: boolean | undefined
}

export interface BootstrapOptions {
  readonly provider?: string | undefined
  /** Where the page posts what it finds in its address. */
  readonly tokenPath: string
}

/** A script element ends at the first "</script" in it, also when that is inside a string. */
const scriptLiteral = (text: string) => JSON.stringify(text).replaceAll("<", "\\u003c")

const wordmark = `<svg class="wordmark" role="img" aria-label="ZodezIdez" viewBox="0 0 132 24">
<text x="0" y="19" font-size="22" font-weight="700" letter-spacing="-0.5" fill="currentColor">ZodezIdez</text></svg>`

const icon = (status: Status, shape: string) =>
  `<svg class="icon ${status}" aria-hidden="true" viewBox="0 0 24 24">${shape}</svg>`

/**
 * Every page carries all three icons, so the bootstrap script can change from pending to success
 * or error by setting `data-status` alone.
 */
const icons = [
  icon("pending", '<path d="M12 3a9 9 0 1 0 9 9"/>'),
  icon("success", '<circle cx="12" cy="12" r="9"/><path d="m8 12.5 2.7 2.7L16 9.5"/>'),
  icon("error", '<circle cx="12" cy="12" r="9"/><path d="m9 9 6 6m0-6-6 6"/>'),
].join("\n")

/**
 * Escapes every text except `message`, so whoever builds a card must escape what it puts in there.
 * The bootstrap script finds the elements by these ids, so both must change together.
 */
const renderCard = ({ status, headline, message, detail = "", footnote }: Card) => {
  // An empty detail still gets its element, because the bootstrap script may fill and reveal it
  // later.
  const text = detail.trim()
  return `<main id="qz-card" data-status="${status}" role="status" aria-live="polite">
${wordmark}
${icons}
<h1 id="qz-headline">${escapeHtml(headline)}</h1>
<p id="qz-message">${message}</p>
<pre id="qz-detail"${text ? "" : " hidden"}>${escapeHtml(text)}</pre>
<p id="qz-footnote">${escapeHtml(footnote)}</p>
</main>`
}

/**
 * `script` goes in as it is, so any text inside it must have passed through `scriptLiteral`.
 */
const render = (card: Card, script?: string) => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>${escapeHtml(card.headline)} · ZodezIdez</title>
<style>${style}</style>
</head>
<body>
${renderCard(card)}
${script === undefined ? "" : `<script>${script}</script>\n`}</body>
</html>
`

/**
 * These texts serve both the pages rendered with a fixed outcome and the bootstrap script, so both
 * ways of signing in end with the same words.
 */
const succeeded = { headline: "Authorization successful", footnote: "You can close this window." }
const failed = { headline: "Authorization failed", footnote: "Close this window and try again from ZodezIdez." }
/**
 * Does not escape the provider. The rendered pages pass it escaped, since the result becomes HTML;
 * the bootstrap script passes it raw, since there it becomes `textContent` and an escaped `&amp;`
 * would be shown literally.
 */
const connected = (provider: string) =>
  provider ? `ZodezIdez is now connected to ${provider}.` : "ZodezIdez is now authorized."
const unconnected = (provider: string) =>
  provider ? `ZodezIdez couldn't finish connecting to ${provider}.` : "ZodezIdez couldn't complete authorization."

/**
 * Browsers may refuse to close a window that no script opened; the page then stays, and its
 * footnote asks the user to close it.
 */
const closeSoon = "setTimeout(() => { try { window.close() } catch {} }, 2500)"

export const success = ({ provider = "", autoClose = true }: SuccessOptions = {}) =>
  render(
    { status: "success", ...succeeded, message: connected(escapeHtml(provider)) },
    autoClose ? closeSoon : undefined,
  )

/**
 * `detail` is passed on raw because `renderCard` escapes it; escaping it here too would show the
 * entities to the user.
 */
export const error = (detail?: string, { provider = "" }: { readonly provider?: string | undefined } = {}) =>
  render({ status: "error", ...failed, message: unconnected(escapeHtml(provider)), detail })

/** For sign-ins whose token comes in the address after the "#", which browsers don't send. */
export const bootstrap = ({ provider = "", tokenPath }: BootstrapOptions) =>
  render(
    {
      status: "pending",
      headline: "Finishing sign-in",
      message: provider ? `Completing your ${escapeHtml(provider)} authorization.` : "Completing authorization.",
      footnote: "You can close this window once sign-in finishes.",
    },
    bootstrapScript(provider, tokenPath),
  )

/**
 * Builds the code that finishes the sign-in in the browser. It reads the address, preferring the
 * fragment to the query for errors and taking tokens from the fragment alone, and posts the result
 * as JSON to `tokenPath` on the page's own origin. Errors are posted too, so the server hears of
 * them before the page shows them. With `#error=denied&error_description=No` both values are
 * posted and the page shows "No". A refused post or a failed `fetch` ends in `fail`, with the
 * answer's text or, when that is empty, its status code. Only a success starts the closing timer.
 */
const bootstrapScript = (provider: string, tokenPath: string) => `
const show = (status, headline, message, detail, footnote) => {
  const put = (id, text) => { document.getElementById("qz-" + id).textContent = text }
  document.getElementById("qz-card").dataset.status = status
  put("headline", headline)
  put("message", message)
  put("detail", detail)
  document.getElementById("qz-detail").hidden = !detail
  put("footnote", footnote)
}
const fail = (detail) => show("error", ${[failed.headline, unconnected(provider)].map(scriptLiteral).join(", ")}, detail, ${scriptLiteral(failed.footnote)})
const finish = async () => {
  const fragment = new URLSearchParams(location.hash.slice(1))
  const query = new URLSearchParams(location.search)
  const error = fragment.get("error") || query.get("error")
  const description = fragment.get("error_description") || query.get("error_description") || ""
  const body = error
    ? { error, error_description: description }
    : {
        access_token: fragment.get("access_token") || "",
        expires_in: fragment.get("expires_in") || "0",
        state: fragment.get("state") || "",
      }
  const response = await fetch(new URL(${scriptLiteral(tokenPath)}, location.origin), {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  })
  if (!response.ok) {
    throw new Error((await response.text().catch(() => "")) || "callback failed (" + response.status + ")")
  }
  if (error) return fail(description || error)
  show("success", ${[succeeded.headline, connected(provider)].map(scriptLiteral).join(", ")}, "", ${scriptLiteral(succeeded.footnote)})
  ${closeSoon}
}
finish().catch((error) => fail(error instanceof Error ? error.message : String(error)))
`
