/*
 * Runs one fixed request through the cache policy and draws the outcome as a string, with x for a
 * hinted part and - for a bare one. The table varies only the policy, on a route that takes hints.
 * The last test uses a route that takes none and expects the very same request object back.
 */
import { expect, test } from "vitest"
import { applyCachePolicy } from "./cache-policy.ts"
import * as AnthropicMessages from "./protocols/anthropic-messages.ts"
import * as OpenAIChat from "./protocols/openai-chat.ts"
import { Message } from "./schema/messages.ts"
import type { CachePolicy } from "./schema/options.ts"
import { image, tool } from "./testing/parts.ts"
import { requestOn } from "./testing/provider.ts"

const input = {
  tools: [tool, tool],
  system: "s",
  messages: [Message.user(image), Message.assistant("a"), Message.user([Message.text("u"), image])],
}

// The two tools, the system part, and the four parts of the messages.
test.each<[CachePolicy | undefined, string]>([
  [undefined, "-xx--x-"],
  ["none", "-------"],
  [{ messages: "latest-assistant" }, "----x--"],
  [{ system: true, messages: { tail: 2.9 } }, "--x-xx-"],
  [{ messages: { tail: 9 } }, "---xxx-"],
])("%j marks %s", (cache, marks) => {
  const marked = applyCachePolicy(requestOn(AnthropicMessages.route, "http://a", { ...input, cache }))
  const items = [...marked.tools, ...marked.system, ...marked.messages.flatMap(({ content }) => content)]
  expect(items.map((item) => (item.cache ? "x" : "-")).join("")).toBe(marks)
  // A second pass finds its targets already hinted, or has none under "none", so it must return
  // the same object and not a copy.
  expect(applyCachePolicy(marked)).toBe(marked)
})

test("a route that caches by itself gets no hints", () => {
  const request = requestOn(OpenAIChat.route, "http://a", input)
  expect(applyCachePolicy(request)).toBe(request)
})
