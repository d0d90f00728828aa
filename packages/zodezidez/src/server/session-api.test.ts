// Second-generation sessions over `/api`, with the whole server, real Git and a scripted model.
import { execFileSync } from "node:child_process"
import { once } from "node:events"
import { existsSync, readFileSync, rmSync, symlinkSync } from "node:fs"
import { request } from "node:http"
import { join } from "node:path"
import { temporaryFolder, writeFiles } from "@zodezidez/core/testing/git-repository"
import * as Answers from "@zodezidez/llm/testing/answers"
import { sse } from "@zodezidez/llm/testing/provider"
import { describe, expect, it, onTestFinished, vi } from "vitest"
import { openSession, projectFor, promptsOf, type Setting, until } from "../testing/event-session.ts"
import * as ModelServer from "../testing/model-server.ts"
import { serve } from "../testing/server.ts"

vi.setConfig({ testTimeout: 120_000 })

/**
 * One server serves the whole file, while `start` gives each test a model and a project of its
 * own. Lists that span the server, such as active sessions or saved permissions, are shared, so a
 * test that leaves a drain running can upset a later one.
 */
const server = await serve()

/**
 * The model has to run before the project is made, because `projectFor` takes it to write the
 * configuration. A request beyond the script is answered with 400, so a turn that asks the model
 * too often ends in an error and not in silence.
 */
const start = async ({ id, intercept, ...setting }: Setting & ModelServer.Options & { id?: string } = {}) => {
  const model = await ModelServer.start({ unscriptedStatus: 400, ...(intercept && { intercept }) })
  onTestFinished(model.close)
  const session = await openSession(server, projectFor(model, setting), id)
  // Each argument is the answer to one request to the model, in order; the steps within it are
  // parts of that one answer.
  const script = (...steps: ReadonlyArray<ReadonlyArray<ModelServer.Step>>) => {
    for (const step of steps) model.reply(step)
  }
  // Latin-1 turns each byte into one character, so a file that is not valid UTF-8 can be compared
  // too: the byte 0xFF reads as "\xff".
  const read = (name: string) => readFileSync(join(session.directory, name), "latin1")
  const exists = (name: string) => existsSync(join(session.directory, name))
  return { ...session, model, script, read, exists }
}

const asksForBash = { config: { permission: { bash: "ask" } } }
const bash = (command: string) => ({ tool: "bash", input: { command } })
const write = (path: string, content: string) => ({ tool: "write", input: { path, content } })
/**
 * Serves both as a scripted answer and as the content expected of the message that results.
 */
const done = [{ text: "Done" }]

describe("prompts", () => {
  it("edits, asks, runs and answers; a client that reconnects sees each event once", async () => {
    const session = await start({ files: { "a.txt": "foo\n" }, ...asksForBash })
    // `$&` and `$1` have a meaning in the replacement string of JavaScript's `replace`. The edit
    // has to write them as they are, so the file must end up as "$&-$1".
    const edit = { tool: "edit", input: { path: "a.txt", oldString: "foo", newString: "$&-$1" } }
    // Three requests: the edit, the command, and an answer in two pieces that must come out as the
    // single text "Done".
    session.script([edit], [bash("cat a.txt")], [{ text: "Do" }, { text: "ne" }])
    // The same session is followed in three ways: by directory, across all instances, and over its
    // own event stream. All three are opened before the prompt, so they miss nothing of the turn.
    const everything = await server.follow(`/event?directory=${encodeURIComponent(session.directory)}`)
    const global = await server.follow("/global/event")
    const first = await server.follow(`${session.path}/event`)

    await session.prompt("Go")
    const request = await session.asked("permission")
    expect(request).toMatchObject({ action: "bash", resources: ["cat a.txt"] })
    // The copy fixes what the first client had seen when it "lost" its connection. The turn waits
    // for the permission at this point, so the rest of the events is still to come.
    const before = await until(() => first.frames.length > 5 && [...first.frames])
    await session.post(`/permission/${request.id}/reply`, { reply: "once" })
    // The second client names the last number it knows and gets what follows. An overlap or a gap
    // would make the joined list differ from the history below.
    const second = await server.follow(`${session.path}/event?after=${before.at(-1).durable.seq}`)
    await session.idle()

    expect(session.read("a.txt")).toBe("$&-$1\n")
    expect(await session.messages()).toMatchObject([
      { type: "user", text: "Go" },
      { content: [{ name: "edit", state: { status: "completed" } }], snapshot: { files: ["a.txt"] } },
      { content: [{ name: "bash", state: { status: "completed" } }] },
      { content: [{ text: "Done" }], finish: "stop", cost: 0, tokens: { input: 10, output: 5 } },
    ])
    const last = session.model.requests.at(-1)!
    // The key from the project's configuration reaches the model as a bearer token.
    expect(last.headers.authorization).toBe("Bearer secret")
    expect(last.body.messages.at(-1)).toMatchObject({ role: "tool", content: expect.stringContaining("$&-$1") })

    const history = await session.get("/history?limit=100")
    await vi.waitFor(() => expect([...before, ...second.frames]).toEqual(history), { timeout: 30_000 })
    const frames = () => [...everything.frames, ...global.frames.map(({ payload }) => payload)]
    const own = () => frames().filter(({ type }) => type.startsWith("session.next."))
    // The turn has three steps, and each is reported on both of the older streams, hence six.
    await until(() => own().filter(({ type }) => type === "session.next.step.ended").length === 6)
    expect(own().map(({ type }) => type)).toContain("session.next.text.delta")
    expect(new Set(own().map(({ properties }) => typeof properties.timestamp))).toEqual(new Set(["number"]))
  })

  it("admits a prompt once, and refuses its id for another", async () => {
    const session = await start({ id: "ses_t1" })
    // With `resume: false` a prompt is admitted but starts no turn, which is why the model has
    // seen no request at the end.
    const send = (text: string) => session.prompt(text, { id: "msg_t1", resume: false })
    // Sent at the same time on purpose: whichever arrives second must get the record of the first,
    // not an entry of its own.
    const [first, again] = await Promise.all([send("hi"), send("hi")])
    expect(first.body.data).toMatchObject({ admittedSeq: 1, delivery: "steer", timeCreated: expect.any(Number) })
    expect(again.body).toEqual(first.body)
    const message = "Prompt message ID conflicts with an existing durable record: msg_t1"
    expect(await send("ho")).toMatchObject({ status: 409, body: { message } })

    await session.post("/agent", { agent: "plan" })
    // Switching the agent leaves a message in the session with an id of its own. A prompt may not
    // take that id either, although no prompt has used it.
    const [switched] = await session.messages()
    expect((await session.prompt("hi", { id: switched.id })).status).toBe(409)
    expect(session.model.requests).toEqual([])
  })

  it("takes all steers into the next request, then gives each queued prompt a turn", async () => {
    const session = await start()
    // Holds back the end of the first answer, so that all four prompts arrive while the turn is
    // running.
    const gate = Promise.withResolvers<void>()
    session.script([{ until: gate.promise }, ...done], done, done, done)
    await session.prompt("first")
    // The first request has to be out before the others are sent; otherwise a steer could slip
    // into it and the expected list would change.
    await until(() => session.model.requests.length === 1)
    for (const text of ["q1", "q2"]) await session.prompt(text, { delivery: "queue" })
    for (const text of ["s1", "s2"]) await session.prompt(text)
    gate.resolve()
    await session.idle()
    // `promptsOf` gives all prompts in a request's history. Both steers go into the second request
    // together, while "q1" and "q2" each wait for the turn before them to end.
    expect(session.model.requests.map((request) => promptsOf(request).join(" "))).toEqual([
      "first",
      "first s1 s2",
      "first s1 s2 q1",
      "first s1 s2 q1 q2",
    ])
  })

  it("answers a prompt with files attached, and the next one", async () => {
    const session = await start()
    session.script(done, done)
    // The data URI carries its own content, which goes to the model as text. The image is given by
    // a file address, and the model gets its name in place of its content.
    const files = [{ uri: `data:text/plain;base64,${btoa("inside")}`, name: "a.txt" }, { uri: "file:///tmp/b.png" }]
    expect(await session.say("", { prompt: { text: "Look", files } })).toMatchObject({ finish: "stop" })
    expect(await session.say("More")).toMatchObject({ finish: "stop" })
    // Looks at the second request, so it also proves that the attachments stay in the history. The
    // doubled backslash below is there because `JSON.stringify` escapes the line break.
    const sent = JSON.stringify(promptsOf(session.model.requests[1]!))
    expect(sent).toContain("[Attached text/plain: a.txt]\\ninside")
    expect(sent).toContain("[Attached image/png: file:///tmp/b.png]")
  })

  it("offers no tools on an agent's last step, and runs none", async () => {
    // With two steps allowed, the first may call tools and the second may only answer. The model
    // calls one anyway, and that call must fail without writing "b.txt".
    const session = await start({ config: { agent: { build: { steps: 2 } } } })
    session.script([write("a.txt", "a")], [write("b.txt", "b")])
    const { content } = await session.say("Go")
    expect(content[0].state.error.message).toBe("Tools are disabled after the maximum agent steps")
    expect([session.exists("a.txt"), session.exists("b.txt")]).toEqual([true, false])
    const [, last, ...more] = session.model.requests
    // The last request has no `tools` at all, and none comes after it.
    expect([last!.body.tools, more]).toEqual([undefined, []])
    expect(last!.body.messages.at(-1).content).toContain("MAXIMUM STEPS REACHED")
  })

  // Each row gives a call made from the number of the request, the number of requests after which
  // the turn is stopped, and a word of the reason. The first two rows repeat a call that works and
  // end after 21; the other two fail differently each time and end after 40.
  it.each([
    ["makes the same call again and again", () => ({ tool: "read", input: { path: "a.txt" } }), 21, "nothing new"],
    ["asks for a few of many", () => ({ tool: "glob", input: { pattern: "b.txt", limit: 9 } }), 21, "nothing new"],
    ["calls ever new tools that there are not", (index: number) => ({ tool: `fly${index}`, input: {} }), 40, "failed"],
    ["fails in ever new ways", (index: number) => ({ tool: "read", input: { path: `no${index}` } }), 40, "failed"],
  ])("stops a model that %s", async (_, call, requests, reason) => {
    // One "a.txt" and 26 files named "b.txt", so a search with a limit of 9 finds more than it may
    // return.
    const names = ["a.txt", ...[..."abcdefghijklmnopqrstuvwxyz"].map((name) => `${name}/b.txt`)]
    const session = await start({ files: Object.fromEntries(names.map((name) => [name, "apple"])) })
    // Fifty answers are more than the highest limit of 40, so the end of a turn comes from the
    // server and not from an empty script.
    session.script(...Array.from({ length: 50 }, (_, index) => [call(index)]))
    const message = expect.stringContaining(reason)
    expect(await session.say("Go")).toMatchObject({ content: [], finish: "error", error: { message } })
    expect(session.model.requests).toHaveLength(requests)
  })

  it.each([
    [{ id: "m", variant: "huge" }, "Variant unavailable for local/m: huge"],
    [{ id: "gone" }, "Model unavailable: local/gone"],
  ])("says that there is no %j, and answers with another", async (wanted, message) => {
    // The choice itself is accepted; the error turns up as the answer to the next prompt, with the
    // wanted model still named in it. The session stays usable, as the second choice shows.
    const session = await start()
    const choose = (model: object) => session.post("/model", { model: { providerID: "local", ...model } })
    await choose(wanted)
    expect(await session.say("Go")).toMatchObject({ finish: "error", error: { message }, model: wanted })
    await choose({ id: "m" })
    session.script(done)
    expect(await session.say("Again")).toMatchObject({ content: done })
  })

  it("tells the model of a call that its output limit has cut off", async () => {
    const session = await start()
    // The first answer ends with the finish reason "length" in the middle of a call. Nothing may
    // be written from the incomplete input; the model is told why and gets another request.
    session.script([{ ...write("a.txt", "apple"), length: 25 }, { finish: "length" }], done)
    expect(await session.say("Go")).toMatchObject({ content: done })
    const told = { role: "tool", content: expect.stringContaining("output limit") }
    expect(session.model.requests.at(-1)!.body.messages.at(-1)).toMatchObject(told)
    expect(session.exists("a.txt")).toBe(false)
  })

  it("keeps the system prompt, and tells changed instructions as a message", async () => {
    const session = await start({ files: { "AGENTS.md": "Be brief" } })
    session.script(done, done, done)
    await session.say("One")
    writeFiles(session.directory, { "AGENTS.md": "Be kind" })
    await session.say("Two")
    await session.say("Three")
    const [first, , third] = session.model.requests.map(({ body }) => body.messages)
    expect(first[0].content).toMatch(/<env>.*Today's date.*Be brief.*<available_skills>/s)
    // The first message stays the same although the file has changed. The new text is sent further
    // down in the history.
    expect(third[0]).toEqual(first[0])
    // Exactly one match: the change is told with "Two" and not again with "Three".
    expect(JSON.stringify(third).match(/These instructions replace all.*?Be kind/g)).toHaveLength(1)
  })

  // The project has an "AGENTS.md" in both cases, and just the place that the link leads to
  // differs. The text is taken from a target inside the project, and left out when the target lies
  // in another folder.
  it.each([
    ["inside the project", (directory: string) => directory, true],
    ["out of the project", () => temporaryFolder(), false],
  ])("judges instructions by where their link leads: %s", async (_, folderFor, isTold) => {
    const session = await start()
    const folder = folderFor(session.directory)
    writeFiles(folder, { "linked.md": "Behind the link" })
    symlinkSync(join(folder, "linked.md"), join(session.directory, "AGENTS.md"))
    session.script(done)
    await session.say("Go")
    expect(session.model.requests[0]!.body.messages[0].content.includes("Behind the link")).toBe(isTold)
  })
})

describe("the vendors' own protocols", () => {
  const { CALLS, SIGNATURE, TEXT, THOUGHT } = Answers
  // For each protocol: the path and headers that both requests must have, the two raw answers, and
  // what the second request must contain of the first turn. The signature of the reasoning has to
  // come back unchanged, and each result has to carry the id of its call.
  it.each([
    {
      npm: "@ai-sdk/openai",
      request: { path: "/v1/responses", headers: { authorization: "Bearer secret" } },
      answers: [
        sse(...Answers.responsesEvents),
        sse({ type: "response.output_text.delta", item_id: "last", delta: "Done" }, Answers.responsesEvents.at(-1)!),
      ],
      history: {
        input: expect.arrayContaining([
          expect.objectContaining({ type: "reasoning", encrypted_content: SIGNATURE }),
          { type: "function_call_output", call_id: "call_0", output: expect.stringContaining("inside") },
          { type: "function_call_output", call_id: "call_1", output: expect.stringContaining("Unable to grep") },
        ]),
      },
    },
    {
      npm: "@ai-sdk/anthropic",
      request: { path: "/v1/messages", headers: { "x-api-key": "secret" } },
      answers: [
        Answers.anthropic,
        sse(
          ...Answers.anthropicBlock(0, { type: "text", text: "" }, [{ type: "text_delta", text: "Done" }]),
          { type: "message_delta", delta: { stop_reason: "end_turn" } },
          { type: "message_stop" },
        ),
      ],
      history: {
        messages: [
          { role: "user" },
          { content: [{ thinking: THOUGHT, signature: SIGNATURE }, { text: TEXT }, ...CALLS] },
          { content: [{ tool_use_id: "call_0", content: expect.stringContaining("inside") }] },
          { content: [{ tool_use_id: "call_1", is_error: true }] },
        ],
      },
    },
  ])("runs a turn with reasoning and two tools over $npm", async ({ npm, request, answers, history }) => {
    // Collects the requests here because `intercept` answers them itself, past the script of the
    // model server.
    const requests: Array<ModelServer.ModelRequest> = []
    const session = await start({
      npm,
      files: { "файл.txt": "inside" },
      intercept: (received, response) => {
        // `push` returns the new length, so the first request takes `answers[0]` and the second
        // `answers[1]`. Returning true tells the model server that the request has been dealt
        // with.
        response.writeHead(200, { "content-type": "text/event-stream" }).end(answers[requests.push(received) - 1])
        return true
      },
    })
    expect(await session.say("Go")).toMatchObject({ content: [{ text: "Done" }], finish: "stop" })
    // Index 0 is the prompt, so index 1 is the step with the reasoning, the text and the two
    // calls. One failed call doesn't end the turn: its error goes to the model, which then answers
    // "Done".
    expect((await session.messages())[1]).toMatchObject({
      // The pattern of the second call has a line break, which ripgrep refuses.
      content: [{ text: THOUGHT }, { text: TEXT }, { state: { status: "completed" } }, { state: { status: "error" } }],
      finish: "tool-calls",
      tokens: { input: 70, output: 50, cache: { read: 30 } },
    })
    expect(requests).toMatchObject([request, { ...request, body: history }])
  })
})

describe("stopping", () => {
  it("lets only one of two replies take effect", async () => {
    const session = await start(asksForBash)
    session.script([bash("touch ran")], done)
    await session.prompt("Go")
    const { id } = await session.asked("permission")
    // Both replies are sent at once, and either may win. The statuses are sorted for that reason:
    // one 204 and one 404, whichever comes first.
    const [reject, always] = await Promise.all(
      ["reject", "always"].map((reply) => session.post(`/permission/${id}/reply`, { reply })),
    )
    await session.idle()
    expect([reject!.status, always!.status].sort()).toEqual([204, 404])
    const saved = (await session.call("GET", "/api/permission/saved")).body.data
    // The effects must fit the winner. If "always" won, the command ran and one permission is
    // saved; if "reject" won, there is neither.
    expect([session.exists("ran"), saved.length]).toEqual(always!.status === 204 ? [true, 1] : [false, 0])
  })

  type Session = Awaited<ReturnType<typeof start>>
  // Three ways to end the same wait. After each of them the call counts as interrupted, the
  // request for permission is gone, the command has not run, and a new prompt works.
  it.each<[string, (session: Session, id: string) => Promise<unknown>]>([
    ["a rejection", (session, id) => session.post(`/permission/${id}/reply`, { reply: "reject" })],
    ["a dispose of the instance", (session) => session.call("POST", "/instance/dispose")],
    ["an interrupt", (session) => session.post("/interrupt")],
  ])("ends a drain that waits for a permission after %s, and goes on with the next prompt", async (_, stop) => {
    const session = await start(asksForBash)
    session.script([bash("touch ran")], done)
    await session.prompt("Go")
    await stop(session, (await session.asked("permission")).id)
    await session.idle()
    expect((await session.messages())[1].content[0].state.error.message).toBe("Tool execution interrupted")
    expect([await session.get("/permission"), session.exists("ran")]).toEqual([[], false])
    expect(await session.say("Again")).toMatchObject({ finish: "stop" })
  })

  it("stops a prompt that is still arriving after an interrupt, and goes on with the next one", async () => {
    const session = await start()
    // `expect: 100-continue` splits the request in two: the server has the headers and has agreed
    // to read on, but the body is not sent yet. That puts the interrupt reliably between the two.
    const headers = { "content-type": "application/json", expect: "100-continue" }
    const first = request(new URL(`${session.path}/prompt`, server.url), { method: "POST", headers })
    first.flushHeaders()
    await once(first, "continue")
    await session.post("/interrupt")
    first.end(JSON.stringify({ prompt: { text: "First" } }))
    const [{ statusCode }] = await once(first, "response")
    session.script(done)
    await session.say("Second")
    // The prompt is admitted with 200 but starts no turn. It isn't lost, though: the one request
    // to the model holds both "First" and "Second".
    expect([statusCode, session.model.requests.map(promptsOf)]).toEqual([200, [["First", "Second"]]])
  })

  it("ends the drain of a session that is deleted", async () => {
    const session = await start(asksForBash)
    // No second answer is scripted, as the turn must not get past the permission.
    session.script([bash("touch ran")])
    await session.prompt("Go")
    await session.asked("permission")
    await session.call("DELETE", `/session/${session.id}`)
    // Checked straight after the delete, without waiting, so the delete has to have ended the
    // drain by the time it answers.
    expect((await session.call("GET", "/api/session/active")).body.data).not.toHaveProperty(session.id)
  })

  it("records what an interrupted command has changed", async () => {
    const session = await start()
    // The command changes a file and then sleeps far longer than the test may take, so the
    // interrupt is what ends it.
    session.script([bash("touch ran; sleep 600")])
    await session.prompt("Go")
    await until(() => session.exists("ran"))
    await session.post("/interrupt")
    // Empty as soon as the interrupt has answered. This also relies on the earlier tests having
    // left no session running.
    expect((await session.call("GET", "/api/session/active")).body.data).toEqual({})
    expect((await session.messages())[1].snapshot.files).toEqual(["ran"])
  })

  it("hands the answer to a question to the model, by way of its own session only", async () => {
    const session = await start()
    const question = { question: "Which?", header: "Colour", options: [{ label: "Red", description: "" }] }
    session.script([{ tool: "question", input: { questions: [question] } }], done)
    await session.prompt("Go")
    const { id } = await session.asked("question")
    expect((await session.call("GET", "/api/question/request")).body.data).toMatchObject([{ id }])
    // The other session lives in the same directory, so it shares the instance; the id alone must
    // not be enough to reach the question.
    const other = await openSession(server, session.directory)
    expect((await other.post(`/question/${id}/reject`)).body.message).toBe(`Question request not found: ${id}`)
    // "Teal" is not among the options, so an answer in the user's own words is accepted too.
    expect((await session.post(`/question/${id}/reply`, { answers: [["Teal"]] })).status).toBe(204)
    await session.idle()
    expect(session.model.requests[1]!.body.messages.at(-1).content).toContain("Teal")
  })
})

it("stages a revert, clears it after a rename, and commits it; the user's own edits stay", async () => {
  const session = await start({ files: { "a.txt": "one\r\n", "mine.txt": "mine" } })
  const gate = Promise.withResolvers<void>()
  session.script(
    [{ text: "So" }, { until: gate.promise }, write("a.txt", "two\r\n")],
    [bash("printf '\\377' > b.bin")],
    done,
  )
  const boundary = (await session.prompt("Go")).body.data.id
  // The step must have recorded its starting state before the files are edited. Edits made earlier
  // would belong to that state and prove nothing.
  await until(async () => (await session.messages())[1]?.snapshot.start)
  writeFiles(session.directory, { "a.txt": "saved\r\n", "mine.txt": "edited" })
  gate.resolve()
  await session.idle()
  const files = () => ["a.txt", "b.bin", "mine.txt"].map((name) => session.exists(name) && session.read(name))
  const stage = async (more = {}) => (await session.post("/revert/stage", { messageID: boundary, ...more })).body.data
  // The first list is the state after the turn, the second the state after a revert. "a.txt" goes
  // back to "saved", what the user had written during the turn, and not to "one"; "b.bin" did not
  // exist, so it goes; "mine.txt" was not touched by the model and stays edited in both.
  const [edited, reverted] = [
    ["two\r\n", "\xff", "edited"],
    ["saved\r\n", false, "edited"],
  ]

  // Two stages at once must not undo twice or mix up their files; the result is the same as that
  // of one.
  const [staged] = await Promise.all([stage(), stage()])
  expect(staged.files.map(({ path }: any) => path)).toEqual(["a.txt", "b.bin"])
  expect(files()).toEqual(reverted)
  expect((await session.call("PATCH", `/session/${session.id}`, { title: "Renamed" })).status).toBe(200)
  // Changing the title must not wipe out the staged revert that is stored with the session.
  expect(await session.get()).toMatchObject({ title: "Renamed", revert: staged })
  await session.post("/revert/clear")
  expect(files()).toEqual(edited)

  await stage()
  // Staging again with `files: false` keeps the revert but gives the files back, so they are in
  // the edited state again.
  await stage({ files: false })
  expect(files()).toEqual(edited)
  await stage()
  // Neither a prompt that comes again nor one that is refused is new work.
  await session.prompt("Go", { id: boundary, resume: false })
  await session.prompt("Other", { id: boundary, resume: false })
  expect((await session.get()).revert).toMatchObject({ messageID: boundary })
  await session.post("/revert/commit")
  expect([files(), (await session.get()).revert]).toEqual([reverted, undefined])
  // The commit drops what came after the boundary and keeps the prompt itself.
  expect(await session.messages()).toMatchObject([{ id: boundary }])

  // This time the revert is followed by a new prompt instead of a commit. "Once more" makes the
  // revert final, so the later clear and commit find nothing to do: "four" stays, and "Anew" is
  // gone from the history that the model gets.
  session.script([write("a.txt", "three")], done)
  await session.say("Anew")
  await stage()
  session.script([write("a.txt", "four")], done)
  await session.say("Once more")
  await session.post("/revert/clear")
  await session.post("/revert/commit")
  expect(session.read("a.txt")).toBe("four")
  expect(promptsOf(session.model.requests.at(-1)!)).toEqual(["Go", "Once more"])

  const { requests } = session.model
  const { length } = requests
  // The pause leaves a second in which to stage a revert while the turn is still running. The
  // write of "five" comes after it in the script and must not be left in the file.
  session.script([{ text: "So" }, { pause: 1000 }, write("a.txt", "five")], done)
  await session.prompt("And again")
  // Waits until the model has the request; staged sooner, the revert might come before the turn
  // has begun.
  await until(() => requests.length > length)
  await stage()
  await session.idle()
  expect(session.read("a.txt")).toBe("saved\r\n")
})

it("takes a turn back in a folder that has become a repository while it was in use", async () => {
  const model = await ModelServer.start()
  onTestFinished(model.close)
  const directory = projectFor(model, { files: { "a.txt": "mine" } })
  // `projectFor` makes a repository. Without its ".git" the session starts in a plain folder, and
  // the `git init` below changes that between two turns.
  rmSync(join(directory, ".git"), { recursive: true })
  const session = await openSession(server, directory)
  // The first answer is for "Hello", the other two for "Go": the write, then the closing text.
  for (const step of [done, [write("a.txt", "theirs")], done]) model.reply(step)
  await session.say("Hello")
  execFileSync("git", ["init", "--quiet"], { cwd: directory })
  const { id: messageID } = (await session.prompt("Go")).body.data
  await session.idle()
  const text = () => readFileSync(join(directory, "a.txt"), "utf8")
  expect(text()).toBe("theirs")
  expect(JSON.stringify(model.requests.at(-1))).toContain("Is directory a git repo: yes")
  await session.post("/revert/stage", { messageID })
  // The file goes back to its state before "Go", although the new repository has no commit to take
  // it from.
  expect(text()).toBe("mine")
})

it("takes nothing back in another checkout than the one that the turn has changed", async () => {
  const session = await start({ files: { "a.txt": "one" } })
  const other = join(temporaryFolder(), "other")
  // A worktree is a second checkout of the same repository, with an "a.txt" of its own at the same
  // relative path. Telling the two apart takes more than the path within the project.
  execFileSync("git", ["worktree", "add", "--quiet", "--detach", other], { cwd: session.directory })
  session.script([write("a.txt", "two")], done)
  const { id: messageID } = (await session.prompt("Go")).body.data
  await session.idle()

  writeFiles(other, { "a.txt": "mine" })
  // The session moves after the turn, so its history speaks of changes that were made in the first
  // checkout.
  const move = { sessionID: session.id, destination: { directory: other } }
  expect((await session.call("POST", "/experimental/control-plane/move-session", move)).status).toBe(204)
  // The revert is accepted, but with no files: undoing the write here would overwrite "mine",
  // which the model never touched.
  expect((await session.post("/revert/stage", { messageID })).body.data.files).toEqual([])
  expect(readFileSync(join(other, "a.txt"), "utf8")).toBe("mine")
})

describe("a long history", () => {
  // The system prompt and the tools alone are more than the window leaves, so no compaction ever makes it fit.
  const small = { limit: { context: 20_500, output: 1000 }, config: { compaction: { preserve_recent_tokens: 10 } } }
  const long = "word ".repeat(100)

  /** Ends the answers to these requests, counted from 1, in the middle and as if nothing were wrong. */
  const breakingOff = (...numbers: ReadonlyArray<number>): ModelServer.Options => {
    let count = 0
    return {
      intercept: (_, response) => {
        // The count goes up with each request, whether it is broken off or not. Returning false
        // leaves the request to the script.
        if (!numbers.includes(++count)) return false
        // The chunk has no finish reason and nothing follows it, while the HTTP response itself
        // ends normally. The server has to notice the missing end from the content of the stream.
        const chunk = JSON.stringify({ choices: [{ index: 0, delta: { content: "Half" } }] })
        response.writeHead(200, { "content-type": "text/event-stream" }).end(`data: ${chunk}\n\n`)
        return true
      },
    }
  }

  it("is compacted once in a turn", async () => {
    const session = await start(small)
    // The first answer is used as the summary and the second as the reply to the prompt. Although
    // the window is still too small afterwards, no further summary is asked for, so two requests
    // are all.
    session.script([{ text: "The gist" }], done)
    expect(await session.say(long)).toMatchObject({ content: done })
    expect(session.model.requests.map(promptsOf)).toEqual([
      [expect.stringContaining("[User]: word")],
      [expect.stringMatching(/^<conversation-checkpoint>.*The gist/s)],
    ])
    expect(await session.get("/context")).toMatchObject([{ type: "compaction" }, { type: "assistant" }])
  })

  it("is compacted once when the provider refuses it", async () => {
    // The window is large enough by the server's own reckoning, so the refusal by the provider is
    // what sets off the compaction.
    const session = await start({ ...small, limit: { context: 200_000, output: 1000 } })
    const refusal = { status: 400, body: { error: { message: "prompt is too long" } } }
    // The queue reads: refused, summary, refused again. The second refusal ends the turn with an
    // error instead of another compaction, which makes three requests in all.
    session.model.refuse(refusal)
    session.script([{ text: "The gist" }])
    session.model.refuse(refusal)
    await session.say(long)
    expect(session.model.requests).toHaveLength(3)
    expect(await session.messages()).toMatchObject([{ type: "user" }, { type: "compaction" }, { finish: "error" }])
  })

  it("has room for a file of numbers, and for an answer when it is refused with it", async () => {
    // The multiples of 7919 from 0 to 71,263,081 make about 79,600 characters, nearly all of them
    // digits, which cost more tokens than prose of the same length.
    const files = { "numbers.txt": Array.from({ length: 9000 }, (_, index) => index * 7919).join("\n") }
    const session = await start({ files, limit: { context: 60_000, output: 1000 } })
    // The script runs over four requests: the call, the refusal of the request with its result,
    // the summary and the final answer. Index 1 below is therefore the refused request, and its
    // shortened result shows that the file was cut before it was sent.
    session.script([{ tool: "read", input: { path: "numbers.txt" } }])
    session.model.refuse({ status: 400, body: { error: { message: "prompt is too long" } } })
    session.script([{ text: "The gist" }], done)
    expect(await session.say("Go")).toMatchObject({ content: done })
    const { content } = session.model.requests[1]!.body.messages.at(-1)
    expect(content).toContain("full content saved to")
    expect(content.length).toBeLessThan(20_000)
  })

  it("is summed up without its middle when one prompt is larger than the window", async () => {
    const session = await start({ ...small, limit: { context: 40_000, output: 1000 } })
    session.script([{ text: "The gist" }], done)
    // The prompt has about 500,000 characters, far more than a window of 40,000 tokens holds, so
    // even the request for the summary has to be shortened.
    expect(await session.say(`Look: ${"word ".repeat(100_000)}`)).toMatchObject({ content: done })
    const [summary] = promptsOf(session.model.requests[0]!)
    // Both ends of the prompt are kept, with the note about the gap between them.
    expect(summary).toMatch(/\[User\]: Look: word .*\n\n\[The middle was left out to fit the context\]\n\n.*word/s)
    // At one token for the five characters of "word ", a window of 40,000 tokens corresponds to
    // 200,000 characters.
    expect(summary!.length).toBeLessThan(40_000 * 5)
  })

  it("stays whole when its summary breaks off; an answer that breaks off fails its step", async () => {
    // Request 1 is the one for the summary, request 2 the answer to the prompt. A half summary
    // must not replace the history, so the context still starts with the full text; the half
    // answer is kept, marked with the error.
    const session = await start({ ...small, ...breakingOff(1, 2) })
    await session.say(long)
    const error = { message: "Provider stream ended without a terminal finish event" }
    expect(await session.get("/context")).toMatchObject([{ text: long }, { content: [{ text: "Half" }], error }])
  })
})

describe("reading", () => {
  it("pages through sessions and messages in both directions", async () => {
    const session = await start()
    const ids = [session.id]
    for (const _ of [1, 2]) ids.push((await openSession(server, session.directory)).id)
    for (const agent of ["a", "b", "c"]) await session.post("/agent", { agent })
    const model = { providerID: "local", id: "m" }
    // No variant and "default" mean the same, so the second choice leaves no message. That is why
    // "m" appears once in the walk below.
    for (const variant of [undefined, "default"]) await session.post("/model", { model: { ...model, variant } })

    // Reads two pages of two and checks the cursors at both ends. The second page still has a
    // `next`, which leads to an empty page without cursors; its `previous` gives the first page
    // again, in the same order.
    const walk = async (path: string, query: string, name: (item: any) => string) => {
      const page = async (rest: string) => (await session.call("GET", `${path}?limit=2&${rest}`)).body
      const first = await page(query)
      const second = await page(`cursor=${first.cursor.next}`)
      expect(await page(`cursor=${second.cursor.next}`)).toEqual({ data: [], cursor: {} })
      expect(await page(`cursor=${second.cursor.previous}`)).toEqual(first)
      return [...first.data, ...second.data].map(name)
    }
    const directory = `directory=${encodeURIComponent(session.directory)}`
    // Three sessions make a full page and a page of one, while the four messages below fill both
    // pages. The directory keeps out the sessions of other tests.
    expect(await walk("/api/session", `${directory}&order=asc`, ({ id }) => id)).toEqual(ids)
    // Messages come newest first when no order is given.
    expect(await walk(`${session.path}/message`, "", (it) => it.agent ?? it.model.id)).toEqual(["m", "c", "b", "a"])
    // `after` leaves out the event with that number itself, so the list starts with "b". `hasMore`
    // is true because the choice of the model follows "c".
    expect((await session.call("GET", `${session.path}/history?after=1&limit=2`)).body).toMatchObject({
      data: [{ data: { agent: "b" } }, { data: { agent: "c" } }],
      hasMore: true,
    })
  })

  it("says what is wrong with a request", async () => {
    const { call, path } = await start()
    // A row holds the method, the address, the status, the message if it matters, and the body if
    // there is one. Some rows break two rules to pin down which is checked first: an unknown
    // session wins over `limit=0`, and a cursor combined with an order wins over a bad cursor.
    const cases: ReadonlyArray<[string, string, number, string?, object?]> = [
      ["GET", "/api/session/nothing", 400, "Invalid session ID"],
      ["GET", "/api/session/ses_none/message?limit=0", 404, "Session not found: ses_none"],
      ["GET", "/api/session?cursor=", 400, "Invalid cursor"],
      ["GET", `${path}/message?cursor=e30`, 400, "Invalid cursor"],
      ["GET", `${path}/message?cursor=e30&order=asc`, 400, "Cursor cannot be combined with order"],
      ["GET", `${path}/message?limit=201`, 400],
      ["GET", `${path}/history?limit=2.5`, 400],
      ["GET", `${path}/event?after=-1`, 400],
      ["GET", `${path}/message/msg_none`, 404, "Message not found: msg_none"],
      ["GET", `${path}/permission/per_none`, 404, "Permission request not found: per_none"],
      ["POST", `${path}/revert/stage`, 404, "Message not found: msg_none", { messageID: "msg_none" }],
      ["POST", `${path}/compact`, 503, "Session compact is not available yet"],
      ["POST", `${path}/wait`, 503, "Session wait is not available yet"],
    ]
    // Rows without a message still require some text in the error.
    for (const [method, url, status, message = expect.any(String), body] of cases) {
      // The second argument of `expect` names the address when a row fails, as all rows share one
      // test.
      expect(await call(method, url, body), url).toMatchObject({ status, body: { message } })
    }
  })
})
