/*
 * Runs the polling service against a local account service whose inbox answers are scripted. Each
 * test hands start the answers to successive polls, waits with shown until a message is held, and
 * then answers it. The shared world object holds the current token and the reply to a POST, both
 * changeable midway, and records the links opened and the states published.
 */
import { expect, it, onTestFinished } from "vitest"
import type { InboxState } from "../../bridge/records/account.ts"
import { safeExternalUrl } from "../shell/url-rules.ts"
import { playService } from "../testing/account.ts"
import { type InboxNeeds, InboxPollingService } from "./inbox.ts"

const message = { id: "1", text: "Новость", button: "Открыть", url: "https://site.example/news" }

/** `answers` are given to the polls in turn; then the inbox is empty. */
const start = async (answers: Array<Parameters<typeof playService>[0][string]>, needs: Partial<InboxNeeds> = {}) => {
  // With post set to undefined the service leaves an answer hanging, which is how a time-out is
  // provoked.
  const world = { token: "first", post: 200 as number | undefined, opened: [] as string[], states: [] as InboxState[] }
  const service = await playService({
    "/inbox": (request, response) =>
      request.method === "POST" ? world.post : (answers.shift() ?? (() => 204))(request, response),
  })
  const inbox = new InboxPollingService({
    url: `${service.url}/inbox`,
    getToken: async () => world.token,
    clearToken: async () => {
      world.token = ""
    },
    publish: (state) => world.states.push(state),
    openExternal: async (url) => void world.opened.push(url),
    safeExternalUrl,
    pollIntervalMs: 5,
    ...needs,
  })
  inbox.start()
  onTestFinished(() => inbox.stop())
  const shown = (id: string) => expect.poll(() => inbox.getState().message?.id).toBe(id)
  return { inbox, world, service, shown }
}

it("holds one message until the service has taken its answer, which is sent once", async () => {
  const unsafe = { id: "2", text: "Файл", url: "file:///etc/passwd" }
  // The first body has blank text and so is no message; polling goes on to the second.
  const { inbox, world, service, shown } = await start([() => ({ id: "0", text: " " }), () => message, () => unsafe])
  await shown("1")
  expect(await inbox.respond({ id: "2", action: "close" })).toEqual({ status: "not-found" })
  world.post = 500
  expect(await inbox.respond({ id: "1", action: "click" })).toMatchObject({ status: "failed", timeout: false })
  // After the 500 the message is still held, nothing was published again, and the link was not
  // opened.
  expect([world.states, world.opened]).toEqual([[{ revision: 1, message }], []])

  world.post = 200
  // The second call joins the first one's request, so its "close" is never sent and both get the
  // outcome of the click.
  const both = [inbox.respond({ id: "1", action: "click" }), inbox.respond({ id: "1", action: "close" })]
  expect(await Promise.all(both)).toEqual([{ status: "processed" }, { status: "processed" }])
  // One POST is the refused attempt, the other the accepted one.
  expect(service.asked("/inbox").filter(({ method }) => method === "POST")).toHaveLength(2)

  await shown("2")
  await inbox.respond({ id: "2", action: "click" })
  // Four revisions are two messages, each shown and then cleared. The file link is not opened, yet
  // its message is done with.
  expect([world.opened, inbox.getState()]).toEqual([[message.url], { revision: 4 }])
})

it("goes on after a body that stalls, and tells an answer's time-out", async () => {
  // The first body is begun and never ended, so that poll has to time out before a later one can
  // bring the message.
  const good = Array.from({ length: 20 }, () => () => message)
  const { inbox, world, shown } = await start([(_, response) => void response.write("{"), ...good], {
    requestTimeoutMs: 300,
  })
  await shown("1")
  world.post = undefined
  expect(await inbox.respond({ id: "1", action: "close" })).toMatchObject({ status: "failed", timeout: true })
})

it("drops the message of an account that was left during the poll, and ends the sign-in at a 401", async () => {
  // Runs while the poll is being answered, after the token was read: the request went out with
  // "first", but "second" is stored when the message arrives.
  const changeAccount = () => {
    world.token = "second"
    return message
  }
  const { inbox, world, shown } = await start([changeAccount, () => ({ id: "2", text: "Своё" })])
  await shown("2")
  world.post = 401
  expect(await inbox.respond({ id: "2", action: "close" })).toMatchObject({ status: "failed" })
  // Message "1" never appears among the states; the final undefined is the clearing after the 401.
  expect([world.token, world.states.map((state) => state.message?.id)]).toEqual(["", ["2", undefined]])
})
