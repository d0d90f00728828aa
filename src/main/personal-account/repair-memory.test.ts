/*
 * Plays refusals of a model server against the repair memory and checks the JSON body that would
 * go out next. Every refusal passes through the same complaint parsing that the memory depends on,
 * so the wording, the status and the wire format count as much as the repairs. An attempt goes in
 * a set order: its body is read, a refusal may change it, and success stores what was learnt.
 * Cases about a single refusal start from an empty memory, while those about remembering and
 * forgetting share one between several attempts.
 */
import { refusalStatus } from "@zodezidez/core/util/refusal"
import { expect, it } from "vitest"
import { complaintIn } from "./complaint.ts"
import { createRepairMemory } from "./repair-memory.ts"

const picture = { type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } }
const call = { id: "c", type: "function", function: { name: "read", arguments: "{}" } }
/**
 * The readers and expectations rely on these positions: message 2 has thoughts and two calls,
 * message 4 has the picture, and the chat ends with two assistant turns in a row. Unrepaired, its
 * roles read "suatuaa".
 */
const request = {
  model: "m",
  max_tokens: 16_384,
  reasoning_effort: "medium",
  messages: [
    { role: "system", content: "s" },
    { role: "user", content: "a" },
    { role: "assistant", reasoning_content: "why", tool_calls: [call, call] },
    { role: "tool", content: "x" },
    { role: "user", content: [{ type: "text", text: "b" }, picture] },
    { role: "assistant", content: "c" },
    { role: "assistant", content: "d" },
  ],
}
type Body = typeof request

type Attempts = ReturnType<ReturnType<typeof createRepairMemory>>
/**
 * A refusal in which no complaint is found counts as one without a repair.
 */
const repair = (attempts: Attempts, status: number, refusal: string) => {
  const complaint = complaintIn(refusalStatus(status, refusal), refusal, { hasTools: false })
  return complaint !== undefined && attempts.repair(complaint)
}

/**
 * Indented and with escaped apostrophes, so a pattern such as that for "unexpected role 'user'"
 * matches only once the JSON has been decoded.
 */
const refused = (message: unknown) => JSON.stringify({ error: { message } }, undefined, 2).replaceAll("'", "\\u0027")
const tokens = (body: Body) => [body.max_tokens, Object(body).max_completion_tokens]
const effort = (body: Body) => body.reasoning_effort
const withPicture = ({ messages }: Body) => messages[4]!.content
/**
 * Once the picture is a note, all parts are texts and are joined into one string, here "b", a
 * blank line and the note.
 */
const NOTED = expect.stringMatching(/^b\n\n\[A picture was here/)
const roles = ({ messages }: Body) => messages.map(({ role }) => role[0]).join("")
const SKIP = "skip_thought_signature_validator"
const thoughts = ({ messages }: Body) => messages.map(({ reasoning_content: text }) => text ?? null)
const signatures = ({ messages }: Body) =>
  messages[2]!.tool_calls!.map((call) => Object(call).extra_content.google.thought_signature)

// Each row has a refusal, what to read from the repaired body, and the value expected there. For
// "suatauaua" the calls and their result are passed over, so the user turn after them repeats the
// first one and gets an assistant turn before it, and the two last answers get a user turn between
// them. Where thoughts are demanded, "why" stays and the two answers without any get a space.
it.each([
  ["'max_tokens' is not supported. Use 'max_completion_tokens' instead.", tokens, [undefined, 16_384]],
  ["max_tokens: 16384 > 8192, which is the maximum allowed number of output tokens", tokens, [undefined, undefined]],
  ["Range of max_tokens should be [1, 8192]", tokens, [undefined, undefined]],
  ["Invalid 'max_tokens': integer above maximum value. Expected a value <= 4096.", tokens, [undefined, undefined]],
  ["Expected last role User or Tool (or Assistant with prefix True) for serving but got assistant", roles, "suatuau"],
  ["Assistant response prefill is incompatible with enable_thinking.", roles, "suatuau"],
  ["conversation roles must alternate user/assistant/user/assistant/...", roles, "suatauaua"],
  ["Unexpected role 'user' after role 'tool'", roles, "suatauaua"],
  ["Unrecognized request argument supplied: reasoning_effort", effort, undefined],
  [
    "Unknown parameter: 'messages[2].reasoning_content'.",
    (body: Body) => body.messages[2]!.reasoning_content,
    undefined,
  ],
  [
    "The `reasoning_content` in the thinking mode must be passed back to the API.",
    thoughts,
    [null, null, "why", null, null, " ", " "],
  ],
  [
    "thinking is enabled but reasoning_content is missing in assistant tool call message at index 2",
    thoughts,
    [null, null, "why", null, null, " ", " "],
  ],
  ["Function call is missing a thought_signature in functionCall parts.", signatures, [SKIP, SKIP]],
  ["unknown variant `image_url`, expected `text`", withPicture, NOTED],
  ["No endpoints found that support image input", withPicture, NOTED],
  ["this model is missing data required for image input", withPicture, NOTED],
  ["Image input is not enabled for this model", withPicture, NOTED],
  ["Model does not support images. Please use a model that does.", withPicture, NOTED],
  ["At most 0 image(s) may be provided in one prompt.", withPicture, NOTED],
  ["You uploaded an unsupported image. Please use one of the following formats: ['png', 'jpeg'].", withPicture, NOTED],
  [
    "for 'role:user' the following must be satisfied[('messages.4.content' : value must be a string)]",
    withPicture,
    NOTED,
  ],
])("avoids: %s", (message, read, expected) => {
  const attempts = createRepairMemory()("m", request)
  expect(repair(attempts, 400, refused(message))).toBe(true)
  expect(read(JSON.parse(attempts.body()))).toEqual(expected)
  // The repair has been tried by now, and a refusal that a tried repair matches doesn't go on to
  // the last resorts.
  expect(repair(attempts, 400, refused(message))).toBe(false)
})

// The first text also matches the pattern of a max_tokens repair, but 20000 + 16384 tokens exceed
// the 32768 of the model, so it has to be stopped before the patterns are tried. The refused key
// must not lead to the last resorts, which would take thoughts and pictures out of the chat for
// nothing.
it.each([
  "'max_tokens' or 'max_completion_tokens' is too large: 16384. This model's maximum context length is 32768 tokens and your request has 20000 input tokens",
  "This model's maximum context length is 8192 tokens. However, you requested 24184 tokens (7800 in the messages, 16384 in the completion).",
  "API key not valid. Please pass a valid API key.",
])("leaves alone: %s", (message) => {
  expect(repair(createRepairMemory()("m", request), 400, refused(message))).toBe(false)
})

const NO_PROJECTOR = "image input is not supported - hint: if this is unexpected, you may need to provide the mmproj"

it.each([
  [500, NO_PROJECTOR, true],
  [500, "this model is missing data required for image input", true],
  [500, "Failed to load image or audio file", true],
  [500, "Conversation roles must alternate user/assistant/... at row 13, column 92:\n{%- if true %}", true],
  [500, `worker 3 died while it handled: "Why '${NO_PROJECTOR}'?"`, false],
  [502, "Model does not support images.", false],
  [429, "Model does not support images.", false],
  [200, "Model does not support images.", true],
])("learns only from what is said against the request: %i %s", (status, message, learns) => {
  const attempts = createRepairMemory()("m", request)
  expect(repair(attempts, status, refused(message))).toBe(learns)
  // The same refusal told inside a stream that began with 200. The code in the event then stands
  // for the status, and null for there being none to tell.
  const late = `event: error\ndata: ${JSON.stringify({ error: { message, code: status === 200 ? null : status } })}\n\n`
  expect(repair(createRepairMemory()("m", request), 200, late)).toBe(learns)
})

it("remembers for each model what helped, and only that", () => {
  const attemptsAt = createRepairMemory()
  const attempts = attemptsAt("m", request)
  repair(attempts, 400, refused("Function tools need reasoning_effort to be 'none'."))
  expect(effort(JSON.parse(attempts.body()))).toBe("none")
  // These words match both repairs of the effort. Setting it to "none" was already tried, so the
  // field is dropped instead, and that replaces the first repair because both have one subject.
  repair(attempts, 400, refused("Unsupported parameter: 'reasoning_effort'. Set reasoning_effort to 'none'."))
  attempts.succeed()
  const { reasoning_effort: _, ...others } = request
  expect(JSON.parse(attemptsAt("m", request).body())).toEqual(others)
  expect(JSON.parse(attemptsAt("other", request).body())).toEqual(request)
})

/** Sends a request to a server that refuses some, and answers what the server got in the end. */
const send = (attemptsAt: ReturnType<typeof createRepairMemory>, refuses: (body: Body) => string | false) => {
  const attempts = attemptsAt("m", request)
  // This ends because a repair is tried once, and the list of tried ones is emptied at most once,
  // when remembered repairs are given up.
  for (let count = 1; ; count++) {
    const body: Body = JSON.parse(attempts.body())
    const refusal = refuses(body)
    if (!refusal) {
      attempts.succeed()
      return { body, count }
    }
    // Without a success nothing is stored, so a request that fails for good leaves the memory as
    // it was.
    if (!repair(attempts, 400, refused(refusal))) return { refusal, count }
  }
}

it("forgets a repair when the server refuses the repaired request and takes the original", () => {
  const attemptsAt = createRepairMemory()
  const unsupported = (body: Body) => effort(body) && "Unsupported parameter: 'reasoning_effort'."
  const needed = (body: Body) => !effort(body) && "No effort given"
  expect(send(attemptsAt, unsupported).count).toBe(2)
  expect(send(attemptsAt, unsupported).count).toBe(1)
  // The remembered repair leaves the effort out, which is refused. The second request is the
  // original, and its success deletes the repair.
  expect(send(attemptsAt, needed)).toEqual({ body: request, count: 2 })
  expect(send(attemptsAt, needed).count).toBe(1)

  send(attemptsAt, unsupported)
  const broken = (body: Body) => unsupported(body) || "Out of order"
  // The four are the remembered body, the original, the one without effort again, and that one
  // also without thoughts. The fourth refusal exceeds the three allowed for last resorts, so the
  // pictures are not tried.
  expect(send(attemptsAt, broken)).toEqual({ refusal: "Out of order", count: 4 })
})

it("gives a router's next server the thoughts that the last one refused", () => {
  const attemptsAt = createRepairMemory()
  const refuses = (body: Body) =>
    thoughts(body).some(Boolean) && "Extra inputs are not permitted, field: 'messages[2].reasoning_content'"
  const needs = (body: Body) => !thoughts(body)[2] && "The `reasoning_content` must be passed back to the API."
  send(attemptsAt, refuses)
  // "why" can come back because repairs are applied to the original request and not to the last
  // body sent.
  expect(thoughts(send(attemptsAt, needs).body!)[2]).toBe("why")
  expect(thoughts(send(attemptsAt, refuses).body!)[2]).toBe(null)
})

it("gives up the thoughts and then the pictures of a chat that is refused in unknown words, and keeps what helps", () => {
  const attemptsAt = createRepairMemory()
  const refuses = (body: Body) => Array.isArray(withPicture(body)) && "Wrong sort of paper"
  const { count, body } = send(attemptsAt, refuses)
  // Thoughts go first. The same words come again, so that repair is dropped and "why" returns
  // while the picture goes.
  expect([count, thoughts(body!)[2], withPicture(body!)]).toEqual([3, "why", NOTED])
  expect(send(attemptsAt, refuses).count).toBe(1)

  const strict = (body: Body) => thoughts(body).some(Boolean) && "No ashes"
  expect(thoughts(send(createRepairMemory(), strict).body!)).not.toContain("why")
  // Each in its own words, so both have to go.
  const both = send(createRepairMemory(), (body) => strict(body) || refuses(body))
  // The second refusal has other words, so leaving out the thoughts counts as having helped and is
  // kept.
  expect([both.count, thoughts(both.body!)[2], withPicture(both.body!)]).toEqual([3, null, NOTED])
  expect(send(createRepairMemory(), () => "No")).toEqual({ refusal: "No", count: 3 })
})

it("leaves out the pictures that were refused, and shows each new one, as the server may have learnt to see", () => {
  const attemptsAt = createRepairMemory()
  const other = { type: "image_url", image_url: { url: "data:image/png;base64,BBBB" } }
  const asked = (...messages: ReadonlyArray<object>) => ({ ...request, messages }) as unknown as Body
  // Takes each request as accepted at once, which also updates the memory, so the order of the
  // calls below matters. Messages whose pictures became notes are plain strings and drop out of
  // the result.
  const shown = (body: object) => {
    const attempts = attemptsAt("m", body as never)
    attempts.succeed()
    return JSON.parse(attempts.body()).messages.flatMap(({ content }: any) =>
      typeof content === "string" ? [] : content,
    )
  }
  const blind = attemptsAt("m", request)
  repair(blind, 500, refused(NO_PROJECTOR))
  blind.succeed()
  expect(withPicture(JSON.parse(attemptsAt("m", request).body()))).toEqual(NOTED)
  const [old, next] = [picture, other].map((part) => ({ role: "user", content: [part] }))
  expect(shown(asked(old!, next!))).toEqual([other])
  expect(shown(asked(old!, next!, { role: "assistant", content: "c" }))).toEqual([other])
  // Alone, the old picture is in the newest message and is shown in spite of its refusal. The
  // success takes it off the refused ones, none are left, and so the next request goes out
  // unchanged.
  expect(shown(asked(old!))).toEqual([picture])
  expect(JSON.parse(attemptsAt("m", request).body())).toEqual(request)
})

it("switches reasoning off where only its use with tools is refused", () => {
  const attempts = createRepairMemory()("m", request)
  repair(
    attempts,
    400,
    refused("Function tools with reasoning_effort are not supported. Please use /v1/responses instead."),
  )
  // The words also match the repair that drops the field, but the one that sets "none" comes
  // earlier in the list and wins.
  expect(effort(JSON.parse(attempts.body()))).toBe("none")
})
