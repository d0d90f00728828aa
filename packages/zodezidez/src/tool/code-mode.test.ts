// `execute` in real turns: a server process, a real MCP server, and scripts that mean well or not.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { afterAll, beforeAll, expect, it } from "vitest"
import { isStep } from "../testing/chat.ts"
import { project, type ServerProcess, startModel, startServer } from "../testing/server-process.ts"

/**
 * One model, one server and one project serve all the tests below, so state carries over from test
 * to test. A new test that calls `lab.wait` would change the exact totals that the test of lost
 * races expects from `lab.waits`.
 */
let models: Awaited<ReturnType<typeof startModel>>
let server: ServerProcess
let directory: string

beforeAll(async () => {
  models = await startModel()
  const command = [process.execPath, join(import.meta.dirname, "../testing/mcp/script-server.ts")]
  // `lab_guarded` makes a test answer a question before the call runs, and `lab_denied` has to
  // stay out of scripts unless a session allows it again.
  const permission = { lab_guarded: "ask", lab_denied: "deny" }
  directory = project(models, {}, { mcp: { lab: { type: "local", command } }, permission, snapshot: false })
  // A small heap is full sooner.
  server = await startServer({ ZODEZIDEZ_EXPERIMENTAL_CODE_MODE: "1", NODE_OPTIONS: "--max-old-space-size=1024" })
  await server.call(directory, "/mcp")
}, 120_000)

afterAll(async () => {
  await server.stop()
  await models.close()
})

const call = (path: string, body?: object) => server.call(directory, path, body)
const deny = (permission: string) => ({ permission: [{ permission, pattern: "*", action: "deny" }] })
/**
 * Requests pile up over the tests, so the search runs from the end, and `isStep` picks which of
 * them count.
 */
const lastOffer = (): Array<any> => models.requests.findLast(isStep)!.body.tools.map((tool: any) => tool.function)

/** A turn in a new session, in which the model runs one script. */
const start = async (code: string, { session = {}, willStop = false } = {}) => {
  const { id } = await call("/session", session)
  // The replies have to be queued before the turn starts. A turn that will be stopped gets no
  // "Done", since nothing would use it up and a later test could receive it instead.
  models.script([{ tool: "execute", input: { code } }], ...(willStop ? [] : [[{ text: "Done" }]]))
  // Undefined until the tool part exists, so a caller that polls early has to allow for that.
  const state = async () => {
    const messages: Array<any> = await call(`/session/${id}/message`)
    return messages.flatMap(({ parts }) => parts).find(({ type }) => type === "tool")?.state
  }
  // `ended` travels inside an object because an async function that returned the bare promise
  // would make `await start(...)` wait for the whole turn. A test could then not answer a question
  // in between.
  return { id, state, ended: server.say(directory, id, "Go").then(state) }
}
const run = async (code: string) => (await start(code)).ended

const question = async () => {
  // Waits for exactly one open question, so a leftover from an earlier call fails here instead of
  // being answered by mistake.
  await expect.poll(() => call("/permission")).toHaveLength(1)
  return (await call("/permission"))[0]
}

it("offers the MCP tools that the rules leave only through scripts, which ask and attach like direct calls", async () => {
  // `allSettled` lets the script read the message of the broken call beside the two values. The
  // logged keys show which tools the script can see.
  const code = `
    const [text, picture, broken] = await Promise.allSettled([
      tools.lab.guarded({ n: 1 }), tools.lab.picture({}), tools.lab.broken({ long: "x".repeat(9000) }),
    ])
    console.log(Object.keys(tools.lab).join())
    return [text.value, picture.value, broken.reason.message].join("; ")`
  const turn = await start(code, { session: deny("lab_private") })
  const asked = await question()
  expect(asked).toMatchObject({ permission: "lab_guarded", patterns: ["*"], always: ["*"] })
  const shown = async () => (await turn.state()).metadata?.toolCalls?.map(({ status }: any) => status)
  // The unanswered question holds the first call at "running" while the other two settle, which
  // makes this state stable enough to poll. The reply must come afterwards.
  await expect.poll(shown).toEqual(["running", "completed", "error"])
  await call(`/permission/${asked.id}/reply`, { reply: "once" })

  // The input of `lab.broken` is 9011 characters as JSON, 9000 of them x, so the shown one is cut
  // to 2000 and three dots. The logged names lack both `denied`, ruled out by the configuration,
  // and `private`, ruled out by the session.
  expect(await turn.ended).toMatchObject({
    output: "guarded ran; [1 image attached to the result]; It broke\n\nLogs:\nbroken,guarded,picture,wait,waits",
    attachments: [{ mime: "image/png" }],
    metadata: {
      toolCalls: [
        { tool: "lab.guarded", status: "completed", input: { n: 1 } },
        { tool: "lab.picture", status: "completed" },
        { tool: "lab.broken", input: { input: expect.stringMatching(/^.{2000}\.\.\.$/) } },
      ],
    },
  })
  const offer = lastOffer()
  expect(offer.filter(({ name }) => name.startsWith("lab"))).toEqual([])
  const { description } = offer.find(({ name }) => name === "execute")
  expect(description).toContain("tools.lab.waits(input: {}): Promise<unknown> // Counts the waits")
  expect(description).not.toMatch(/denied|private/)
}, 90_000)

it("gives a subagent the tools that its chat allows against the configuration", async () => {
  // The rule sits on the parent session alone. The child has to find it there to see a tool that
  // the configuration denies.
  const { id } = await call("/session", { permission: [{ permission: "lab_denied", pattern: "*", action: "allow" }] })
  const task = { description: "Try", prompt: "Try", subagent_type: "general" }
  const code = "return Object.keys(tools.lab).join()"
  // Replies are used in the order of the steps: the parent starts the task, the child runs its
  // script and answers "Tried", and then the parent goes on to "Done".
  models.script(
    [{ tool: "task", input: task }],
    [{ tool: "execute", input: { code } }],
    [{ text: "Tried" }],
    [{ text: "Done" }],
  )
  await server.say(directory, id, "Go")
  const [child] = await call(`/session/${id}/children`)
  // The child's first message is the prompt, and the second holds the tool call.
  const [, { parts }] = await call(`/session/${child.id}/message`)
  expect(parts.find(({ type }: any) => type === "tool").state.output).toContain("denied")
})

it("is not offered without a tool to call", async () => {
  // The pattern covers each `lab` tool, which leaves no group to describe, and so `execute`
  // disappears too.
  const { id } = await call("/session", deny("lab_*"))
  models.script([{ text: "Hello" }])
  await server.say(directory, id, "Go")
  expect(lastOffer().filter(({ name }) => /^(execute|lab)/.test(name))).toEqual([])
})

it("withdraws the questions and cancels the requests of a lost race and of a stopped script", async () => {
  // The loops ask the server until a `wait` has really started; otherwise the race or the stop
  // could come before there was a request to cancel. The literal 1 wins the race at once, so both
  // losers are dropped while still open. The second `wait` is left for the abort.
  const code = `
    const losers = [tools.lab.wait({}), tools.lab.guarded({})]
    while ((await tools.lab.waits({})).started < 1) ;
    await Promise.race([...losers, 1])
    const stopped = tools.lab.wait({})
    while ((await tools.lab.waits({})).started < 2) ;
    await Promise.all([stopped, tools.lab.guarded({ last: true })])`
  const turn = await start(code, { willStop: true })
  // `last` marks the second guarded call. Without waiting for it, the question found next might
  // still be that of the race.
  await expect.poll(async () => (await turn.state())?.metadata?.toolCalls?.at(-1).input).toEqual({ last: true })
  // Polling for a single question also proves that the loser's question is gone by now.
  await question()
  await call(`/session/${turn.id}/abort`, {})
  expect(await turn.ended).toMatchObject({ output: "Execution cancelled.", metadata: { error: true } })
  expect(await call("/permission")).toEqual([])
  // Read by a fresh script in another session: one `wait` was lost in the race and one stopped by
  // the abort, and the server saw both cancelled.
  expect(JSON.parse((await run("tools.lab.waits({})")).output)).toEqual({ started: 2, cancelled: 2 })
}, 90_000)

it("shortens what a failing script has logged", async () => {
  // The log comes to about 3,000,000 characters, 30,000 lines of 99 and a line break, far above
  // the limit checked below. The last call fails because a denied tool is unknown to the script.
  const { error } = await run("for (let n = 0; n < 30000; n++) console.log('x'.repeat(99)); await tools.lab.denied({})")
  expect(error).toMatch(/^Unknown tool 'lab.denied'.\nUse tools.\$codemode.search.*\n\nLogs:\nx/)
  expect(error.length).toBeLessThan(60_000)
  expect(existsSync(/The tool call failed .* saved to: (.*)/.exec(error)![1]!)).toBe(true)
})

/**
 * A script that could catch the limit would return "caught" and count as completed, so the check
 * for an error status also proves that `catch` can't swallow it.
 */
const guarded = (code: string) => `try { ${code} } catch { return "caught" }`
/**
 * Only 31 arrays exist, but each level holds the one below twice, so a walk that treats them as a
 * tree meets 2^30, over a billion, innermost arrays.
 */
const doubled = "let a = []; for (let n = 0; n < 30; n++) a = [a, a];"

it("outlives hostile scripts, answers meanwhile, and runs the next one", async () => {
  // Each entry puts its cost somewhere else: matching, parsing, sparse or huge arrays, splitting,
  // walking shared arrays, or memory that is kept. `throw a` goes without the guard because its
  // own `catch` would rightly take the thrown value.
  const hostile = [
    guarded("/(a+)+$/.test('a'.repeat(50) + '!')"),
    `${"<T>(a = ".repeat(30)}1${")".repeat(30)}`,
    guarded("const a = []; a[4e9] = 1; a.indexOf(2)"),
    guarded("Array.from({ length: 1e9 })"),
    guarded("'x'.repeat(2e8).split('')"),
    guarded("'x'.repeat(5e7).split('')"),
    guarded(`${doubled} JSON.stringify(a)`),
    guarded(`${doubled} a + ''`),
    guarded(`${doubled} console.log(a)`),
    guarded(`${doubled} a.flat(Infinity)`),
    `${doubled} throw a`,
    guarded("const kept = []; for (;;) kept.push(('x'.repeat(2e7) + kept.length).toUpperCase())"),
  ]
  let isDone = false
  let longestWait = 0
  // Asks one request at a time, so a blocked server shows up as one long wait and not as a pile of
  // requests.
  const watch = async () => {
    for (; !isDone; await sleep(50)) {
      const asked = performance.now()
      expect((await server.request("/global/health")).status).toBe(200)
      longestWait = Math.max(longestWait, performance.now() - asked)
    }
  }
  const attack = async () => {
    for (const code of hostile) {
      expect(await run(code), code).toMatchObject({ status: "error", error: expect.stringMatching(/too (large|slow)/) })
    }
  }
  // `finally` ends the watcher even if an attack fails its check; otherwise it would go on polling
  // after the test.
  await Promise.all([watch(), attack().finally(() => (isDone = true))])
  // About two seconds on an idle machine; without the bounds, minutes.
  expect(longestWait).toBeLessThan(15_000)

  expect((await run("const f = () => f(); f()")).error).toBe("Execution exceeded the maximum nesting depth.")
  // The numbers 0 to 99,999 add up to 99,999 × 100,000 / 2 = 4,999,950,000. So the limits leave
  // room for ordinary loops, and MCP calls still work after the attacks.
  const next = "let sum = 0; for (let n = 0; n < 1e5; n++) sum += n; await tools.lab.waits({}); ({ sum })"
  expect((await run(next)).output).toBe('{\n  "sum": 4999950000\n}')
}, 240_000)
