// The remote control of a terminal client that follows the event stream of a directory.
import { CommandExecute, PromptAppend, SessionSelect, ToastShow } from "@zodezidez/schema/tui-event"
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { describe, instanceApi, WorkspaceRoutingQuery } from "../declaration.ts"
import { NotFoundError } from "../errors.ts"
import { TuiRequest } from "../shared/tui-control.ts"

/**
 * Ties one `type` literal to the data that belongs to it, which goes under `properties` in the
 * body. The `Type` parameter keeps the exact string instead of widening it to `string`, and that
 * is what lets a union of these be told apart by `type`. The identifier names the schema in the
 * OpenAPI document, so changing it renames what generated clients see.
 */
const event = <Type extends string, Data extends Schema.Top>(identifier: string, of: { type: Type; data: Data }) =>
  Schema.Struct({ type: Schema.Literal(of.type), properties: of.data }).annotate({ identifier })

/**
 * A body has to match one member as a whole: the `type` of a toast with the `properties` of a
 * prompt is refused, and so is a `type` outside these four. An event that publish should accept
 * has to be added here with an identifier of its own.
 */
export const TuiPublishPayload = Schema.Union([
  event("EventTuiPromptAppend", PromptAppend),
  event("EventTuiCommandExecute", CommandExecute),
  event("EventTuiToastShow", ToastShow),
  event("EventTuiSessionSelect", SessionSelect),
])

const query = WorkspaceRoutingQuery
/**
 * The options shared by the routes that answer with a plain Boolean. Routes without a body pass
 * the result as it is; the others spread it and add `payload`, and where needed `error`.
 * Annotating gives a new schema for each call, so one route's description does not leak into
 * another's.
 */
const done = (description: string) => ({ query, success: Schema.Boolean.annotate({ description }) })

/**
 * Traffic runs in two directions here. Most routes tell the terminal client to do something, while
 * controlNext and controlResponse work as a pair: one hands out a queued request and the other
 * brings back its result. The body of controlResponse is Unknown, so its shape is not checked at
 * this boundary and the reader of the response has to deal with whatever arrives. appendPrompt,
 * showToast and selectSession take the `data` of the same events that publish accepts, so a change
 * to one of those events changes two routes. executeCommand declares its own body with a free
 * string. NotFoundError is declared for selectSession alone.
 */
export const TuiApi = instanceApi(
  HttpApiGroup.make("tui")
    .annotateMerge(OpenApi.annotations({ title: "tui", description: "Experimental HttpApi TUI routes." }))
    .add(
      HttpApiEndpoint.post("appendPrompt", "/tui/append-prompt", {
        ...done("Prompt processed successfully"),
        payload: PromptAppend.data,
      }).annotateMerge(describe("tui.appendPrompt", "Append TUI prompt", "Append prompt to the TUI.")),
      HttpApiEndpoint.post("openHelp", "/tui/open-help", done("Help dialog opened successfully")).annotateMerge(
        describe(
          "tui.openHelp",
          "Open help dialog",
          "Open the help dialog in the TUI to display user assistance information.",
        ),
      ),
      HttpApiEndpoint.post(
        "openSessions",
        "/tui/open-sessions",
        done("Session dialog opened successfully"),
      ).annotateMerge(describe("tui.openSessions", "Open sessions dialog", "Open the session dialog.")),
      HttpApiEndpoint.post("openThemes", "/tui/open-themes", done("Theme dialog opened successfully")).annotateMerge(
        describe("tui.openThemes", "Open themes dialog", "Open the theme dialog."),
      ),
      HttpApiEndpoint.post("openModels", "/tui/open-models", done("Model dialog opened successfully")).annotateMerge(
        describe("tui.openModels", "Open models dialog", "Open the model dialog."),
      ),
      HttpApiEndpoint.post("submitPrompt", "/tui/submit-prompt", done("Prompt submitted successfully")).annotateMerge(
        describe("tui.submitPrompt", "Submit TUI prompt", "Submit the prompt."),
      ),
      HttpApiEndpoint.post("clearPrompt", "/tui/clear-prompt", done("Prompt cleared successfully")).annotateMerge(
        describe("tui.clearPrompt", "Clear TUI prompt", "Clear the prompt."),
      ),
      HttpApiEndpoint.post("executeCommand", "/tui/execute-command", {
        ...done("Command executed successfully"),
        payload: Schema.Struct({ command: Schema.String }),
      }).annotateMerge(describe("tui.executeCommand", "Execute TUI command", "Execute a TUI command.")),
      HttpApiEndpoint.post("showToast", "/tui/show-toast", {
        ...done("Toast notification shown successfully"),
        payload: ToastShow.data,
      }).annotateMerge(describe("tui.showToast", "Show TUI toast", "Show a toast notification in the TUI.")),
      HttpApiEndpoint.post("publish", "/tui/publish", {
        ...done("Event published successfully"),
        payload: TuiPublishPayload,
      }).annotateMerge(describe("tui.publish", "Publish TUI event", "Publish a TUI event.")),
      HttpApiEndpoint.post("selectSession", "/tui/select-session", {
        ...done("Session selected successfully"),
        payload: SessionSelect.data,
        error: NotFoundError,
      }).annotateMerge(
        describe("tui.selectSession", "Select session", "Navigate the TUI to display the specified session."),
      ),
      HttpApiEndpoint.get("controlNext", "/tui/control/next", {
        query,
        success: TuiRequest.annotate({ description: "Next TUI request" }),
      }).annotateMerge(
        describe(
          "tui.control.next",
          "Get next TUI request",
          "Retrieve the next TUI request from the queue for processing.",
        ),
      ),
      HttpApiEndpoint.post("controlResponse", "/tui/control/response", {
        ...done("Response submitted successfully"),
        payload: Schema.Unknown,
      }).annotateMerge(
        describe(
          "tui.control.response",
          "Submit TUI response",
          "Submit a response to the TUI request queue to complete a pending request.",
        ),
      ),
    ),
)
