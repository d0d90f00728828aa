// These handlers don't act themselves: they publish events, which a terminal client carries out.
import { CommandExecute, PromptAppend, SessionSelect, ToastShow } from "@zodezidez/schema/tui-event"
import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as Session from "../../session/session.ts"
import { notFound } from "../errors.ts"
import { TuiApi, type TuiPublishPayload } from "../groups/tui.ts"
import { nextTuiRequest, submitTuiResponse } from "../shared/tui-control.ts"

/**
 * Translates the names that `executeCommand` accepts into those that the events carry. A name
 * without an entry goes on as it is: "messages_last" becomes "session.last", but "session.last"
 * stays. A Map has no inherited keys, so a command called "constructor" finds nothing here.
 */
const commandAliases = new Map([
  ["session_new", "session.new"],
  ["session_share", "session.share"],
  ["session_interrupt", "session.interrupt"],
  ["session_compact", "session.compact"],
  ["messages_page_up", "session.page.up"],
  ["messages_page_down", "session.page.down"],
  ["messages_line_up", "session.line.up"],
  ["messages_line_down", "session.line.down"],
  ["messages_half_page_up", "session.half.page.up"],
  ["messages_half_page_down", "session.half.page.down"],
  ["messages_first", "session.first"],
  ["messages_last", "session.last"],
  ["agent_cycle", "agent.cycle"],
])

export const tuiHandlers = HttpApiBuilder.group(
  TuiApi,
  "tui",
  Effect.fnUntraced(function* (handlers) {
    // Both services are looked up once, when the group is built, and shared by all requests.
    const events = yield* EventV2Bridge.Service
    const sessions = yield* Session.Service

    // Takes an effect and replaces its result with true, while its failures pass through. True
    // means that the event was published, not that a terminal has acted on it.
    const done = Effect.as(true)
    // Publishes the name exactly as given. Aliases are resolved only in `executeCommand`, before
    // it gets here.
    const execute = (command: string) => done(events.publish(CommandExecute, { command }))
    // The type of the payload decides the type of its properties, so each case narrows them to
    // what its event takes. The switch has no default: a new kind of event needs its own case
    // here, or the function would give undefined for it.
    const publish = ({ type, properties }: typeof TuiPublishPayload.Type) => {
      switch (type) {
        case PromptAppend.type:
          return done(events.publish(PromptAppend, properties))
        case CommandExecute.type:
          // The same path as the fixed commands below, so the event is built in one place.
          return execute(properties.command)
        case ToastShow.type:
          return done(events.publish(ToastShow, properties))
        case SessionSelect.type:
          return done(events.publish(SessionSelect, properties))
      }
    }

    // The routes without a payload are fixed commands under a name of their own. `openHelp`, for
    // example, publishes the same event as `executeCommand` with "help.show".
    return handlers.handleAll({
      appendPrompt: Effect.fn("TuiHttpApi.appendPrompt")(({ payload }) => done(events.publish(PromptAppend, payload))),
      openHelp: Effect.fn("TuiHttpApi.openHelp")(() => execute("help.show")),
      openSessions: Effect.fn("TuiHttpApi.openSessions")(() => execute("session.list")),
      openThemes: Effect.fn("TuiHttpApi.openThemes")(() => execute("theme.list")),
      openModels: Effect.fn("TuiHttpApi.openModels")(() => execute("model.list")),
      submitPrompt: Effect.fn("TuiHttpApi.submitPrompt")(() => execute("prompt.submit")),
      clearPrompt: Effect.fn("TuiHttpApi.clearPrompt")(() => execute("prompt.clear")),
      executeCommand: Effect.fn("TuiHttpApi.executeCommand")(({ payload: { command } }) =>
        execute(commandAliases.get(command) ?? command),
      ),
      showToast: Effect.fn("TuiHttpApi.showToast")(({ payload }) => done(events.publish(ToastShow, payload))),
      publish: Effect.fn("TuiHttpApi.publish")(({ payload }) => publish(payload)),
      selectSession: Effect.fn("TuiHttpApi.selectSession")(function* ({ payload }) {
        // The session itself isn't used. The lookup only makes sure that no client is sent to a
        // session that doesn't exist: on a failure the next line is never reached, and no event
        // goes out.
        yield* Effect.mapError(sessions.get(payload.sessionID), ({ message }) => notFound(message))
        return yield* done(events.publish(SessionSelect, payload))
      }),
      controlNext: Effect.fn("TuiHttpApi.controlNext")(() => Effect.promise(nextTuiRequest)),
      controlResponse: Effect.fn("TuiHttpApi.controlResponse")(({ payload }) =>
        done(Effect.sync(() => submitTuiResponse(payload))),
      ),
    })
  }),
)
