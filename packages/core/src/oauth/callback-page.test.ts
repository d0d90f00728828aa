/*
 * Checks the finished pages as strings of HTML, without a browser. The pages with a fixed outcome
 * are searched with regular expressions. For the bootstrap page, `finish` takes the script out of
 * the HTML and runs it in a context with a fake document, address and `fetch`, then returns what
 * was posted and what the user would see.
 */
import { runInNewContext } from "node:vm"
import { expect, it } from "vitest"
import * as OauthCallbackPage from "./callback-page.ts"

const scriptOf = (page: string) => /<script>(.*)<\/script>/s.exec(page)?.[1]
/**
 * Gives the attributes after the id and the content up to the first closing tag. It matches only
 * when the id is the element's first attribute, and throws when there is no such element.
 */
const element = (page: string, id: string) =>
  new RegExp(`<[a-z0-9]+ id="qz-${id}"([^>]*)>(.*?)</`, "s").exec(page)!.slice(1)

it("closes the page of a success unless told otherwise", () => {
  const page = OauthCallbackPage.success()
  expect(page).toContain("<title>Authorization successful · ZodezIdez</title>")
  expect(element(page, "message")).toEqual(["", "ZodezIdez is now authorized."])
  expect(scriptOf(page)).toContain("2500")
  expect(scriptOf(OauthCallbackPage.success({ autoClose: false }))).toBeUndefined()
})

it("shows what comes from outside as text", () => {
  const page = OauthCallbackPage.error(" <b>'no'</b> ", { provider: 'A&B "<i>"' })
  expect(element(page, "message")[1]).toContain("connecting to A&amp;B &quot;&lt;i&gt;&quot;.")
  expect(element(page, "detail")).toEqual(["", "&lt;b&gt;&#39;no&#39;&lt;/b&gt;"])
  expect(element(OauthCallbackPage.error("  "), "detail")).toEqual([" hidden", ""])
})

/** Runs the page's script as a browser would that came back to this address. */
const finish = async (address: string, answer: Response) => {
  const elements: Record<string, any> = {}
  // Each id keeps one object, so what the script writes can be read afterwards. `dataset` has to
  // exist before the status is set on it.
  const getElementById = (id: string) => (elements[id] ??= { dataset: {} })
  const posts: Array<unknown> = []
  const fetch = async (url: URL, { body }: { readonly body: string }) => {
    posts.push([url.href, JSON.parse(body)])
    return answer
  }
  // A provider with this name would end the script element early if it were not escaped.
  const page = OauthCallbackPage.bootstrap({ provider: "</script>", tokenPath: "/token" })
  const globals = {
    document: { getElementById },
    location: new URL(address),
    fetch,
    URL,
    URLSearchParams,
    // The timer never fires, so the missing `window` does not matter.
    setTimeout: () => {},
  }
  runInNewContext(scriptOf(page)!, globals)
  // The script goes on after `runInNewContext` returns. It sets the status and the texts in one
  // synchronous call, so once the status is there, the texts are too.
  await expect.poll(() => elements["qz-card"]?.dataset.status).toBeDefined()
  const shown = { status: elements["qz-card"].dataset.status, detail: elements["qz-detail"].textContent }
  return { shown, posts, message: elements["qz-message"].textContent }
}

const nothing = { access_token: "", expires_in: "0", state: "" }
it.each([
  ["#access_token=t&expires_in=9&state=s", 200, "", { access_token: "t", expires_in: "9", state: "s" }, "success", ""],
  ["?error=denied", 200, "", { error: "denied", error_description: "" }, "error", "denied"],
  ["#error=denied&error_description=No", 200, "", { error: "denied", error_description: "No" }, "error", "No"],
  ["", 409, "", nothing, "error", "callback failed (409)"],
  ["", 400, "No token", nothing, "error", "No token"],
])("hands %j on and shows the outcome of status %d %j", async (address, code, text, body, status, detail) => {
  const { shown, posts, message } = await finish(
    `http://127.0.0.1:1456/auth${address}`,
    new Response(text, { status: code }),
  )
  expect(posts).toEqual([["http://127.0.0.1:1456/token", body]])
  expect(shown).toEqual({ status, detail })
  expect(message).toContain("connect")
  expect(message).toContain("</script>.")
})
