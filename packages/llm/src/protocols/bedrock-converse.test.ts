/*
 * Runs the Bedrock Converse route against a local provider and checks what it sends and what it
 * makes of the answer. The provider is shared by the whole file, so a test queues its answer first
 * and sends its request after. Bodies are compared as plain objects through `lowered`, while
 * answers are binary event-stream frames that `read` joins, serves and collects as events. The
 * signature test goes through the configured provider model instead, and has a second signer
 * recompute the signature from the request that arrived.
 */
import { createHash, createHmac } from "node:crypto"
import { SignatureV4 } from "@smithy/signature-v4"
import { afterAll, expect, test } from "vitest"
import * as LLM from "../llm.ts"
import * as AmazonBedrock from "../providers/amazon-bedrock.ts"
import * as RouteAuth from "../route/auth.ts"
import { Message } from "../schema/messages.ts"
import { frame, frames } from "../testing/event-stream.ts"
import { call, failed, PNG, pictured, tool, UPDATE, update } from "../testing/parts.ts"
import { collect, type Input, lowered, requestOn, startProvider } from "../testing/provider.ts"
import { route as unsigned } from "./bedrock-converse.ts"

const provider = await startProvider()
afterAll(provider.stop)

/**
 * The route's default auth refuses a request without credentials, so the tests of bodies and
 * answers replace it. `unsigned` keeps that default for the test of refusals.
 */
const route = unsigned.with({ auth: RouteAuth.none })
const read = (...bytes: ReadonlyArray<Uint8Array>) => {
  provider.answer(Buffer.concat(bytes))
  return collect(requestOn(route, provider.url))
}
const media = (mediaType: string) => ({ type: "media", mediaType, data: PNG }) as const
const text = frames([{ contentBlockDelta: { contentBlockIndex: 0, delta: { text: "a" } } }])
const exception = (name: string, message: string) =>
  frame({ ":message-type": "exception", ":exception-type": name }, { message })

/**
 * Gives Node's hashes the shape that `SignatureV4` expects: a key makes an HMAC, which the
 * derivation of the signing key needs, and no key makes a plain digest.
 */
class Sha256 {
  readonly #hash
  constructor(key?: unknown) {
    this.#hash = key ? createHmac("sha256", key as Uint8Array) : createHash("sha256")
  }
  update(data: unknown) {
    this.#hash.update(data as Uint8Array)
  }
  async digest() {
    return this.#hash.digest()
  }
}

test("a request has the signature that another signer computes for what arrived", async () => {
  const credentials = { region: "eu-west-1", accessKeyId: "AKID", secretAccessKey: "secret", sessionToken: "token" }
  // Taken before anything is sent and read after the answer has been collected, when it holds the
  // request that arrived.
  const requests = provider.answer("")
  const model = AmazonBedrock.configure({ baseURL: provider.url, credentials }).model("vendor.model-v1:0")
  // Cyrillic letters take two bytes each in UTF-8, so a hash over anything but the encoded bytes
  // would give another signature.
  await collect(LLM.request({ model, prompt: "Привет" }))

  const { url: path, body, headers: arrived } = requests[0]!
  expect(path).toBe("/model/vendor.model-v1%3A0/converse-stream")
  const headers = { host: `${arrived.host}`, "content-type": `${arrived["content-type"]}` }
  // Turns the compact form YYYYMMDDTHHMMSSZ into YYYY-MM-DDTHH:MM:SSZ, which `Date` can parse. The
  // pattern stops after the minutes, so the seconds and the "Z" stay as they are. Both signers
  // must use the same instant, or the signatures differ.
  const signingDate = new Date(`${arrived["x-amz-date"]}`.replace(/(....)(..)(..)T(..)(..)/, "$1-$2-$3T$4:$5:"))
  // The checksum header is turned off because it would join the signed headers, and the request
  // under test is signed without one.
  const signer = new SignatureV4({
    credentials,
    region: "eu-west-1",
    service: "bedrock",
    sha256: Sha256,
    applyChecksum: false,
  })
  const signed = await signer.sign(
    { method: "POST", protocol: "http:", hostname: "127.0.0.1", path, headers, body },
    { signingDate },
  )
  expect(arrived).toMatchObject({ authorization: signed.headers.authorization, "x-amz-security-token": "token" })
})

test("cache points follow the items they mark", async () => {
  const messages = [
    Message.user([Message.text("u"), media("application/pdf")]),
    Message.assistant(call("1")),
    pictured("1", "image/jpg"),
    failed("2"),
    update,
  ]
  const point = { cachePoint: { type: "default" } }
  const source = { bytes: PNG }
  // An empty `stop` counts as unset and `topK` has no place in the inference settings, so the
  // expected body has `top_k` among the additional fields and no `inferenceConfig`.
  const input: Input = {
    cache: "auto",
    system: "s",
    tools: [tool],
    toolChoice: "required",
    messages,
    generation: { topK: 4, stop: [] },
  }
  // Three points are expected: after the tool, after the system text and after the text "u". The
  // update gets no message of its own, since the user turn that holds the failed result takes it
  // in.
  expect(await lowered(route, input)).toEqual({
    modelId: "m",
    system: [{ text: "s" }, point],
    messages: [
      { role: "user", content: [{ text: "u" }, point, { document: { format: "pdf", name: "document.pdf", source } }] },
      { role: "assistant", content: [{ toolUse: { toolUseId: "1", name: "read", input: { path: "1" } } }] },
      {
        role: "user",
        content: [
          {
            toolResult: {
              toolUseId: "1",
              content: [{ text: "x" }, { image: { format: "jpeg", source } }],
              status: "success",
            },
          },
        ],
      },
      {
        role: "user",
        content: [
          { toolResult: { toolUseId: "2", content: [{ text: '{"code":1}' }], status: "error" } },
          { text: UPDATE },
        ],
      },
    ],
    toolConfig: {
      tools: [{ toolSpec: { name: "read", description: "Reads", inputSchema: { json: tool.inputSchema } } }, point],
      toolChoice: { any: {} },
    },
    additionalModelRequestFields: { top_k: 4 },
  })
})

// The first three inputs fail while the body is lowered. The empty one lowers without trouble and
// is refused by the auth, which has no credentials.
test.each<[Input, string]>([
  [{ prompt: media("image/bmp") }, "does not support image media type image/bmp"],
  [{ prompt: media("application/zip") }, "does not support media type application/zip"],
  [{ messages: [pictured("1", "application/pdf")] }, "only supports image media in tool results"],
  [{}, "requires either route bearer auth or AWS credentials configured on the route"],
])("refuses: %#", async (input, message) => {
  expect(await lowered(unsigned, input)).toBe(`Bedrock Converse ${message}`)
})

test("cached tokens count as part of the input", async () => {
  // The input becomes 4 + 9000 + 30 = 9034 tokens, and with the 20 of the output the total is
  // 9054.
  const usage = { inputTokens: 4, outputTokens: 20, cacheReadInputTokens: 9000, cacheWriteInputTokens: 30 }
  // The two bytes at the end are too few for a length prefix, so they stay unread and the finish
  // is still reported.
  const { events } = await read(
    frames([{ messageStop: { stopReason: "max_tokens" } }, { metadata: { usage } }]),
    Buffer.of(0, 0),
  )
  expect(events.at(-1)).toMatchObject({
    reason: "length",
    usage: { ...usage, inputTokens: 9034, nonCachedInputTokens: 4, totalTokens: 9054 },
  })
})

test.each([
  ["throttlingException", "Too many tokens", { retryable: true }],
  ["serviceUnavailableException", "Later", { retryable: true }],
  [
    "validationException",
    "Input is too long for requested model",
    { retryable: false, classification: "context-overflow" },
  ],
])("%s is the provider's error", async (name, message, verdict) => {
  // An exception that the protocol knows becomes an event and does not fail the stream. No stop
  // reason was read, so no finish comes after it.
  expect((await read(text, exception(name, message))).events.at(-1)).toEqual({
    type: "provider-error",
    message,
    ...verdict,
  })
})

const UNDECODABLE = /^Failed to decode Bedrock Converse event-stream frame: /

// The last 4 bytes of a frame are its checksum, so the byte at `length - 8` lies in the payload
// and flipping it breaks that checksum. The length of 4 GiB must be refused from its four bytes
// alone, without waiting for the rest.
test.each([
  ["a flipped byte", text.map((byte, index) => (index === text.length - 8 ? byte ^ 1 : byte)), UNDECODABLE],
  ["a length of 4 GiB", Buffer.of(255, 255, 255, 255), UNDECODABLE],
  ["an unknown exception", exception("modelTimeoutException", "Slow"), /^modelTimeoutException: Slow$/],
  [
    "an error frame",
    frame({ ":message-type": "error", ":error-code": "Broken", ":error-message": "Badly" }),
    /^Broken: Badly$/,
  ],
])("%s fails the stream", async (_, bytes, message) => {
  const { types, error } = await read(text, bytes)
  // The events of the good frame are kept, and the open text block gets no end.
  expect(types).toBe("step-start text-start text-delta")
  expect(error?.reason.message).toMatch(message)
})
