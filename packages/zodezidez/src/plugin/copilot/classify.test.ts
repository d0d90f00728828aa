/*
 * Feeds request bodies in the shapes of the three chat APIs to classify, as JSON text like that of
 * a real request, and compares both flags. A second table checks how a typed address shrinks to
 * the domain.
 */
import { expect, it } from "vitest"
import { SYNTHETIC_ATTACHMENT_PROMPT } from "../../util/attachment-prompt.ts"
import { normalizeDomain } from "./addresses.ts"
import { classify } from "./classify.ts"

const user = (...content: ReadonlyArray<object>) => ({ role: "user", content })
const attached = (type: string) => ({ type, text: SYNTHETIC_ATTACHMENT_PROMPT })

// The last two columns are isAgent and isVision. A tool's result alone counts as the agent's, but
// any other part beside it, such as the text "And", makes the request the user's, unless that text
// is the synthetic prompt.
it.each([
  ["/chat/completions", { messages: [user({ type: "image_url" })] }, false, true],
  ["/chat/completions", { messages: [{ role: "user", content: SYNTHETIC_ATTACHMENT_PROMPT }] }, true, false],
  ["/responses", { input: [user(attached("input_text"), { type: "input_image" })] }, true, true],
  ["/v1/messages", { messages: [user({ type: "tool_result", content: [{ type: "image" }] })] }, true, true],
  ["/v1/messages", { messages: [user({ type: "tool_result" }, { type: "text", text: "And" })] }, false, false],
  ["/v1/messages", { messages: [user({ type: "tool_result" }, attached("text"))] }, true, false],
  ["/models", {}, false, false],
])("classifies %s %j", (url, body, isAgent, isVision) => {
  expect(classify(url, JSON.stringify(body))).toEqual({ isAgent, isVision })
})

// Scheme, user name, path, query and fragment go, while a port stays.
it.each([
  ["https://company.ghe.com/", "company.ghe.com"],
  ["company.ghe.com:8443/orgs/x?y#z", "company.ghe.com:8443"],
  ["http://me@company.ghe.com", "company.ghe.com"],
])("reduces the address %s to %s", (address, domain) => {
  expect(normalizeDomain(address)).toBe(domain)
})
