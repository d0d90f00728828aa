/*
 * Checks the client from declared routes to finished answers without a network. Most tests put a
 * list of answers behind a replaced `fetch` that also records the requests, so both the result of
 * a call and what was sent for it can be compared. Answers are used up in the order of the
 * requests, which ties the number and order of calls to the list. The others let `fetch` reject.
 */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { expect, it } from "vitest"
import { connect, streamOf } from "./client.ts"
import * as HttpClient from "./http-client.ts"

const params = { sessionID: Schema.String, messageID: Schema.String }
const body = Schema.Struct({ text: Schema.String })
const routes = {
  find: HttpApiEndpoint.get("find", "/find", { query: { pattern: Schema.String, tags: Schema.Array(Schema.String) } }),
  message: {
    get: HttpApiEndpoint.get("get", "/session/:sessionID/message/:messageID", { params, success: body }),
    send: HttpApiEndpoint.post("send", "/session/:sessionID/message/:messageID", { params, payload: body }),
  },
  follow: streamOf<{ readonly n: number }>(HttpApiEndpoint.get("follow", "/event")),
}

/** A client whose server gives these answers, and the requests that it has sent. */
const world = (...answers: ReadonlyArray<Response>) => {
  const requests: Array<Request> = []
  const fetch = async (request: Request) => {
    requests.push(request)
    // The request is already pushed, so the first one gets answer 0. A test must supply an answer
    // for each request, reconnects included.
    return answers[requests.length - 1]!
  }
  const options = {
    baseUrl: "http://server/",
    directory: "/my project/ä",
    headers: { authorization: "Basic x" },
    fetch,
  }
  return { client: connect(routes, HttpClient.make(options)), requests }
}
/**
 * The types call the first path parameter `id` when its declared name ends in ID; later ones keep
 * their names. The slash shows that a value stays within one path segment, as `a%2Fb`.
 */
const path = { id: "a/b", messageID: "c" }
const header = "x-zodezidez-directory"

it("names the directory in the URL of a request that reads, and in a header of any other", async () => {
  const { client, requests } = world(...Array.from({ length: 4 }, () => Response.json({ text: "hi" })))
  expect((await client.message.get({ path })).data).toEqual({ text: "hi" })
  await client.message.send({ path, body: { text: "ho" } })
  await client.find({ query: { pattern: "a&b", tags: ["x", "y"] } })
  const [get, post, find] = requests as [Request, Request, Request]
  const directory = "directory=%2Fmy+project%2F%C3%A4"
  expect([get.url, post.url, find.url]).toEqual([
    `http://server/session/a%2Fb/message/c?${directory}`,
    "http://server/session/a%2Fb/message/c",
    `http://server/find?pattern=a%26b&tags=x&tags=y&${directory}`,
  ])
  expect([get, post].map(({ headers }) => headers.get(header))).toEqual([null, "%2Fmy%20project%2F%C3%A4"])
  expect([get, post].map(({ headers }) => headers.get("content-type"))).toEqual([null, "application/json"])
  expect([get, post].map(({ headers }) => headers.get("authorization"))).toEqual(["Basic x", "Basic x"])
  expect(await post.json()).toEqual({ text: "ho" })

  // A directory given with the call replaces the client's own, and here it stays in the header
  // although the request reads.
  await client.message.get({ path, headers: { [header]: "%2Fother" } })
  expect([requests[3]!.url, requests[3]!.headers.get(header)]).toEqual([
    "http://server/session/a%2Fb/message/c",
    "%2Fother",
  ])
})

it("reads an answer by its type", async () => {
  const text = { headers: { "content-type": "text/plain; charset=utf-8" } }
  const { client } = world(new Response(null, { status: 204 }), new Response("plain", text))
  expect((await client.message.get({ path })).data).toEqual({})
  expect((await client.message.get({ path })).data).toBe("plain")
})

const description = "GET http://server/session/a%2Fb/message/c?directory=%2Fmy+project%2F%C3%A4 → 500 Oh"
// The first non-empty text among `data.message`, `message` and `name` wins, so an empty message
// falls through to the name. An object with none of them gets the description of the request.
it.each([
  ['{"name":"NotFoundError","data":{"message":"gone"}}', "gone"],
  ['{"name":"NotFoundError","data":{"message":""}}', "NotFoundError"],
  ['{"_tag":"Busy","message":"busy"}', "busy"],
  ['{"a":1}', description],
  ["plain text", "plain text"],
  ["", `zodezidez server ${description}: (empty response body)`],
])("makes an error of the answer %j", async (text, message) => {
  // A body can be read only once, so each of the two calls needs a response of its own.
  const answer = () => new Response(text, { status: 500, statusText: "Oh" })
  const { client } = world(answer(), answer())
  const error = text.startsWith("{") ? JSON.parse(text) : text
  const cause = { body: error, status: 500 }
  await expect(client.message.get({ path, throwOnError: true })).rejects.toEqual(new Error(message, { cause }))
  expect((await client.message.get({ path })).error).toEqual(error || {})
})

it("hands over a failure to send", async () => {
  const fetch = () => Promise.reject(new Error("no network"))
  const client = connect(routes, HttpClient.make({ baseUrl: "http://server", fetch }))
  await expect(client.message.get({ path })).rejects.toThrow("no network")
})

it("follows events with the client's own fetch, and comes back when the connection is lost", async () => {
  const events = (text: string, isLost = false) =>
    new Response(
      new ReadableStream({
        start: (body) => body.enqueue(new TextEncoder().encode(text)),
        // Runs once the queued text has been taken, so the loss comes after the events and not in
        // place of them.
        pull: (body) => (isLost ? body.error(new Error("lost")) : body.close()),
      }),
    )
  // `retry: 1` cuts the waits to 1 and 2 ms, from 3000 and 6000. The two data lines join into
  // `{"n":1}`, and the unfinished last event is dropped. Id 7 outlives the 503.
  const { client, requests } = world(
    events('retry: 1\nid: 7\ndata: {"n":\ndata: 1}\n\n: comment\n\ndata: {"n"', true),
    new Response("busy", { status: 503 }),
    events('data: {"n":2}\r\n\r\ndata: no json\n\n'),
  )
  const { stream } = await client.follow()
  expect(await Array.fromAsync(stream)).toEqual([{ n: 1 }, { n: 2 }, "no json"])
  expect(requests.map(({ headers }) => headers.get("last-event-id"))).toEqual([null, "7", "7"])
  expect(requests[0]!.url).toBe("http://server/event?directory=%2Fmy+project%2F%C3%A4")
})

it("stops following when it is told to", async () => {
  const fetch = () => Promise.reject(new Error("no network"))
  const client = connect(routes, HttpClient.make({ baseUrl: "http://server", fetch }))
  // The signal cuts short the 3000 ms wait after the first failure, and the stream ends without
  // throwing.
  const { stream } = await client.follow({ signal: AbortSignal.timeout(50) })
  expect(await Array.fromAsync(stream)).toEqual([])
})
