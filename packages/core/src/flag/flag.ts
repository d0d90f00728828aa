// The process-wide switches that come from environment variables. Most are read once, when this module loads; the
// getters follow later changes.
import { Config } from "effect"
import { readNow } from "./environment.ts"

const text = (name: string) => process.env[name]

/** On for "true" in any letter case and for "1". */
export const truthy = (name: string) => {
  const value = text(name)?.toLowerCase()
  return value === "true" || value === "1"
}

/** On under Windows unless the variable says otherwise. */
export const platform = (name: string, system: NodeJS.Platform = process.platform) =>
  text(name) === undefined ? system === "win32" : truthy(name)

/** Read anew by each service that evaluates it; text that is no boolean fails that service. */
const boolean = (name: string) => readNow(Config.Boolean(name).pipe(Config.withDefault(false)))

export const Flag = {
  OTEL_EXPORTER_OTLP_ENDPOINT: text("OTEL_EXPORTER_OTLP_ENDPOINT"),
  OTEL_EXPORTER_OTLP_HEADERS: text("OTEL_EXPORTER_OTLP_HEADERS"),
  ZODEZIDEZ_GIT_BASH_PATH: text("ZODEZIDEZ_GIT_BASH_PATH"),
  ZODEZIDEZ_CONFIG: text("ZODEZIDEZ_CONFIG"),
  ZODEZIDEZ_CONFIG_CONTENT: text("ZODEZIDEZ_CONFIG_CONTENT"),
  ZODEZIDEZ_DISABLE_PRUNE: truthy("ZODEZIDEZ_DISABLE_PRUNE"),
  ZODEZIDEZ_DISABLE_AUTOCOMPACT: truthy("ZODEZIDEZ_DISABLE_AUTOCOMPACT"),
  ZODEZIDEZ_DISABLE_MODELS_FETCH: truthy("ZODEZIDEZ_DISABLE_MODELS_FETCH"),
  ZODEZIDEZ_FAKE_VCS: text("ZODEZIDEZ_FAKE_VCS"),
  ZODEZIDEZ_SERVER_PASSWORD: text("ZODEZIDEZ_SERVER_PASSWORD"),
  ZODEZIDEZ_SERVER_USERNAME: text("ZODEZIDEZ_SERVER_USERNAME"),
  /** Has no effect: this server has no native file index to switch off, so file search always uses ripgrep. */
  ZODEZIDEZ_DISABLE_FFF: platform("ZODEZIDEZ_DISABLE_FFF"),
  ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER: boolean("ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER"),
  ZODEZIDEZ_EXPERIMENTAL_DISABLE_FILEWATCHER: boolean("ZODEZIDEZ_EXPERIMENTAL_DISABLE_FILEWATCHER"),
  ZODEZIDEZ_PURE: boolean("ZODEZIDEZ_PURE"),
  ZODEZIDEZ_MODELS_URL: text("ZODEZIDEZ_MODELS_URL"),
  ZODEZIDEZ_MODELS_PATH: text("ZODEZIDEZ_MODELS_PATH"),
  ZODEZIDEZ_EXA_URL: text("ZODEZIDEZ_EXA_URL") || "https://mcp.exa.ai/mcp",
  ZODEZIDEZ_PARALLEL_URL: text("ZODEZIDEZ_PARALLEL_URL") || "https://search.parallel.ai/mcp",
  ZODEZIDEZ_DB: text("ZODEZIDEZ_DB"),
  ZODEZIDEZ_WORKSPACE_ID: text("ZODEZIDEZ_WORKSPACE_ID"),

  get ZODEZIDEZ_DISABLE_PROJECT_CONFIG() {
    return truthy("ZODEZIDEZ_DISABLE_PROJECT_CONFIG")
  },
  get RODEZARUR_OZIRUZ_IDI() {
    return text("RODEZARUR_OZIRUZ_IDI")
  },
  /** Where the desktop that started this server keeps its own data. */
  get ZODEZIDEZ_PROFILE_FOLDER() {
    return text("ZODEZIDEZ_PROFILE_FOLDER")
  },
  /** One more folder with skills for all projects. */
  get ZODEZIDEZ_SKILL_FOLDER() {
    return text("ZODEZIDEZ_SKILL_FOLDER")
  },
  get ZODEZIDEZ_PERMISSION() {
    return text("ZODEZIDEZ_PERMISSION")
  },
  get ZODEZIDEZ_CLIENT() {
    return text("ZODEZIDEZ_CLIENT") ?? "cli"
  },
} as const
