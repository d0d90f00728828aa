// What the server asks terminal clients to do.
import { Effect, Schema } from "effect"
import { optional, PositiveInt } from "./base.ts"
import { define, inventory } from "./event.ts"
import { SessionID } from "./session-id.ts"

/**
 * In milliseconds. `ToastShow` fills it in when a toast is decoded without the key `duration`.
 */
export const DEFAULT_TOAST_DURATION = 5000

export const PromptAppend = define({ type: "tui.prompt.append", schema: { text: Schema.String } })

/** The commands that every client knows; plugins add others. */
const Command = Schema.Literals([
  "session.list",
  "session.new",
  "session.share",
  "session.interrupt",
  "session.compact",
  "session.page.up",
  "session.page.down",
  "session.line.up",
  "session.line.down",
  "session.half.page.up",
  "session.half.page.down",
  "session.first",
  "session.last",
  "prompt.clear",
  "prompt.submit",
  "agent.cycle",
])
/**
 * The plain string in the union lets every other name through, so a plugin's command decodes as
 * well as a listed one.
 */
export const CommandExecute = define({
  type: "tui.command.execute",
  schema: { command: Schema.Union([Command, Schema.String]) },
})

/**
 * `{ message: "Saved", variant: "info" }` decodes with a `duration` of 5000. A duration that is
 * given has to pass `PositiveInt`, so 0 is refused rather than replaced by the default.
 */
export const ToastShow = define({
  type: "tui.toast.show",
  schema: {
    title: optional(Schema.String),
    message: Schema.String,
    variant: Schema.Literals(["info", "success", "warning", "error"]),
    duration: PositiveInt.annotate({ description: "Duration in milliseconds" }).pipe(
      Schema.withDecodingDefaultKey(Effect.succeed(DEFAULT_TOAST_DURATION)),
    ),
  },
})

export const SessionSelect = define({
  type: "tui.session.select",
  schema: { sessionID: SessionID.annotate({ description: "Session ID to navigate to" }) },
})

/**
 * An event defined above must be listed here too, or the inventory doesn't have it.
 */
export const Definitions = inventory(PromptAppend, CommandExecute, ToastShow, SessionSelect)
