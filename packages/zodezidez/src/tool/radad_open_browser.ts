// The tool that asks for a page to be shown in the desktop's embedded browser. It opens nothing: the desktop reads the
// `browserTarget` of its result once the run has settled.
import { Effect, Schema } from "effect"
import { OPEN_BROWSER, validateBrowserUrl } from "./open-browser/evidence.ts"
import { type BrowserTarget, browserTargetFromUrl, normalizeUrl } from "./open-browser/url.ts"
import * as Tool from "./tool.ts"

const description = [
  "Use this tool only when the user asks to open a web page, or when the task explicitly needs a finished web app to be viewed; not for changes to the desktop application's own interface, component checks, code review or ordinary verification.",
  "Use `url` when the exact page URL is known: a finished HTML app, an outside page, or a dev-server URL printed by the current project.",
  "Never add port overrides (`--port`, `--strictPort`), guess a port, probe localhost, scan listening ports, or retry because the default port is busy; the usual dev tooling picks a free port itself.",
  "Do not use `project` once a dev-server URL is known: it opens the project's static `index.html` as a file, not the running application; use it only for an explicit static-page preview that needs no server.",
  "When the user explicitly asks for the external or system browser, use the terminal shell with the platform's open command instead of this tool.",
].join(" ")

/**
 * Both fields are optional, so an empty object passes the schema and is turned down only in
 * `execute`. `project` takes the literal true alone; false is an invalid argument.
 */
const Parameters = Schema.Struct({
  url: Schema.optional(
    Schema.String.annotate({
      description:
        "An http, https or file URL to open in the embedded browser after the task completes. A file URL must name a local HTML file.",
    }),
  ),
  project: Schema.optional(
    Schema.Literal(true).annotate({
      description:
        "Open the current project's static HTML without a URL. Only for a static page that needs no running server.",
    }),
  ),
})

/**
 * Both routes end here. The target is first reported through `context.metadata`, then `Effect.as`
 * swaps that call's value for the result, which repeats the same title and metadata beside the
 * output.
 */
const accept = (context: Tool.ToolContext, title: string, browserTarget: BrowserTarget, output: string) => {
  const shown = { title, metadata: { browserTarget } }
  return Effect.as(context.metadata(shown), { ...shown, output })
}

const openProject = Effect.fnUntraced(function* (context: Tool.ToolContext) {
  const metadata = { action: "open_browser_project" }
  // Asked before `accept`, so a failed request ends the generator with no target reported. There
  // is no URL to match rules against, hence the `*` pattern.
  yield* context.ask({ permission: OPEN_BROWSER, patterns: ["*"], always: ["*"], metadata })
  const output =
    "Zodez Idez will open the current project's static HTML in the embedded browser after this task completes."
  return yield* accept(context, "Open current project", { kind: "project" }, output)
})

/**
 * Turns a synchronous throw into an ordinary failure of the effect; thrown bare inside the
 * generator, it would become a defect. The cast checks nothing at run time.
 */
const orFail = <A>(read: () => A) => Effect.try({ try: read, catch: (error) => error as Error })

const openUrl = Effect.fnUntraced(function* (text: string, context: Tool.ToolContext) {
  const url = yield* orFail(() => normalizeUrl(text))
  const title = `Open browser ${url}`
  // Judges the normalized URL, the same string that is later asked about and opened. A refusal is
  // returned as the output of a successful call with empty metadata, so the model can read the
  // reason, no permission is requested and no `browserTarget` exists.
  const refusal = validateBrowserUrl(url, context)
  if (refusal) return { title, output: refusal, metadata: {} }
  const target = yield* orFail(() => browserTargetFromUrl(url))
  const metadata = { url, action: "open_browser" }
  yield* context.ask({ permission: OPEN_BROWSER, patterns: [url], always: ["*"], metadata })
  const output = `Zodez Idez will open ${url} in the embedded browser after this task completes. If you want it opened in your external browser instead, ask me to open it externally and I will use the terminal command for your platform.`
  return yield* accept(context, title, target, output)
})

const execute = Effect.fn("OpenBrowserTool.execute")(function* (
  { url, project }: typeof Parameters.Type,
  context: Tool.ToolContext,
) {
  // `project` wins when both arguments are given; the URL is then ignored.
  if (project) return yield* openProject(context)
  // An empty `url` is falsy and fails like a missing one.
  return yield* url ? openUrl(url, context) : Tool.fail("URL or project is required")
})

export const OpenBrowserTool = Tool.define(
  OPEN_BROWSER,
  Effect.succeed({ description, parameters: Parameters, execute }),
)
