// The switches that the services of a project instance ask for, read from the environment when this service is built.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { Config, Option } from "effect"
import * as ConfigService from "./config-service.ts"

/**
 * The default applies only when the variable is absent. A value that is no boolean still fails,
 * and with it the building of the service.
 */
const boolean = (name: string) => Config.Boolean(name).pipe(Config.withDefault(false))

/**
 * One true name is enough, and a false one cannot veto it: with ZODEZIDEZ_EXPERIMENTAL=1 and
 * ZODEZIDEZ_ENABLE_EXA=0 the result is true. That is the difference from `experimental`, where the
 * variable's own value wins.
 */
const anyOf = (...names: ReadonlyArray<string>) =>
  Config.all(names.map(boolean)).pipe(Config.map((values) => values.includes(true)))

/** On with all experiments, unless its own variable says otherwise. */
const experimental = (name: string) =>
  Config.all([Config.option(Config.Boolean(name)), boolean("ZODEZIDEZ_EXPERIMENTAL")]).pipe(
    Config.map(([own, all]) => Option.getOrElse(own, () => all)),
  )

/** A whole number above 0; everything else counts as not set. */
const positiveInteger = (name: string) =>
  Config.String(name).pipe(
    Config.withDefault(""),
    Config.map((text) => {
      // An absent variable arrives as empty text, which `Number` turns into 0, so it is dropped
      // below just as "0" is. "many" becomes NaN and "1.5" is no integer, so both give undefined
      // too, while "8000" gives 8000.
      const value = Number(text)
      return Number.isInteger(value) && value > 0 ? value : undefined
    }),
  )

/**
 * The helper chosen for a field decides whether ZODEZIDEZ_EXPERIMENTAL reaches it. Fields read
 * with `experimental` follow it unless set themselves, and `enableExa` lists it by name. Those
 * read with plain `boolean`, such as `experimentalLspTy`, need their own variable despite their
 * names, and so does `enableParallel`.
 */
export class Service extends ConfigService.Service<Service>()("@zodezidez/RuntimeFlags", {
  pure: boolean("ZODEZIDEZ_PURE"),
  disableDefaultPlugins: boolean("ZODEZIDEZ_DISABLE_DEFAULT_PLUGINS"),
  disableEmbeddedWebUi: boolean("ZODEZIDEZ_DISABLE_EMBEDDED_WEB_UI"),
  disableExternalSkills: boolean("ZODEZIDEZ_DISABLE_EXTERNAL_SKILLS"),
  disableLspDownload: boolean("ZODEZIDEZ_DISABLE_LSP_DOWNLOAD"),
  disableClaudeCodePrompt: anyOf("ZODEZIDEZ_DISABLE_CLAUDE_CODE", "ZODEZIDEZ_DISABLE_CLAUDE_CODE_PROMPT"),
  disableClaudeCodeSkills: anyOf("ZODEZIDEZ_DISABLE_CLAUDE_CODE", "ZODEZIDEZ_DISABLE_CLAUDE_CODE_SKILLS"),
  enableExa: anyOf("ZODEZIDEZ_EXPERIMENTAL", "ZODEZIDEZ_ENABLE_EXA", "ZODEZIDEZ_EXPERIMENTAL_EXA"),
  enableParallel: anyOf("ZODEZIDEZ_ENABLE_PARALLEL", "ZODEZIDEZ_EXPERIMENTAL_PARALLEL"),
  enableExperimentalModels: boolean("ZODEZIDEZ_ENABLE_EXPERIMENTAL_MODELS"),
  enableQuestionTool: boolean("ZODEZIDEZ_ENABLE_QUESTION_TOOL"),
  experimentalBackgroundSubagents: experimental("ZODEZIDEZ_EXPERIMENTAL_BACKGROUND_SUBAGENTS"),
  experimentalLspTy: boolean("ZODEZIDEZ_EXPERIMENTAL_LSP_TY"),
  experimentalLspTool: experimental("ZODEZIDEZ_EXPERIMENTAL_LSP_TOOL"),
  experimentalOxfmt: experimental("ZODEZIDEZ_EXPERIMENTAL_OXFMT"),
  experimentalPlanMode: experimental("ZODEZIDEZ_EXPERIMENTAL_PLAN_MODE"),
  experimentalCodeMode: experimental("ZODEZIDEZ_EXPERIMENTAL_CODE_MODE"),
  experimentalWorkspaces: experimental("ZODEZIDEZ_EXPERIMENTAL_WORKSPACES"),
  experimentalIconDiscovery: experimental("ZODEZIDEZ_EXPERIMENTAL_ICON_DISCOVERY"),
  outputTokenMax: positiveInteger("ZODEZIDEZ_EXPERIMENTAL_OUTPUT_TOKEN_MAX"),
  bashDefaultTimeoutMs: positiveInteger("ZODEZIDEZ_EXPERIMENTAL_BASH_DEFAULT_TIMEOUT_MS"),
  experimentalNativeLlm: boolean("ZODEZIDEZ_EXPERIMENTAL_NATIVE_LLM"),
  experimentalWebSockets: boolean("ZODEZIDEZ_EXPERIMENTAL_WEBSOCKETS"),
  client: Config.String("ZODEZIDEZ_CLIENT").pipe(Config.withDefault("cli")),
}) {}

export const layer = Service.layer
export const node = LayerNode.make({ service: Service, layer, deps: [] })
