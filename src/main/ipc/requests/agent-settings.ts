// Checks the requests of the agent's settings. The contents of `config`, `mode` and `settings` are passed on as sent:
// the services that write them know their rules.
import type * as Settings from "../../../bridge/records/agent-settings.ts"
import { givenName, isRecord, recordInput, refuse, requiredName, shortText, stringMap } from "./input.ts"
import { zodezidezScopeRequest } from "./workspace.ts"

const requiredRecord = (value: unknown, message: string) => (isRecord(value) ? value : refuse(message))

/** What the page was showing when the user began to change it. */
const shownRecord = (value: unknown) => {
  // Optional by design of the result: a value that is no record leaves the key out altogether, and
  // the save goes on without it.
  const { shown } = recordInput(value)
  return isRecord(shown) ? { shown } : {}
}

/**
 * Deleting needs only the scope and the name. Saving builds on the same check, so both identify a
 * server in the same way.
 */
export const namedZodezIdezScopeRequest = (value: unknown): Settings.McpDeleteRequest => ({
  ...zodezidezScopeRequest(value),
  name: givenName(recordInput(value).name, "Имя MCP-сервера не указано"),
})

export const mcpSaveRequest = (value: unknown) => {
  // Checked before the scope and the name, so a request with several faults is refused for its
  // configuration first.
  const config = requiredRecord(recordInput(value).config, "Конфигурация MCP-сервера не указана")
  return { ...namedZodezIdezScopeRequest(value), config, ...shownRecord(value) }
}

export const mcpRegistryListRequest = (value: unknown): Settings.RegistryListRequest => {
  const input = recordInput(value)
  const query = shortText(input.query, "Поисковый запрос слишком длинный")
  const cursor = shortText(input.cursor, "Курсор реестра слишком длинный")
  // Spreading an absent or empty value adds nothing, so an unused filter is a missing key and not
  // one set to undefined.
  return { ...(query && { query }), ...(cursor && { cursor }) }
}

export const workspaceMcpRegistryInstallRequest = (value: unknown): Settings.RegistryInstallRequest => {
  const input = recordInput(value)
  // Two different refusals: shortText turns down an ID that is too long, and the fallback covers
  // one for which it returns nothing.
  const id =
    shortText(input.id, "Идентификатор расширения слишком длинный") ?? refuse("Идентификатор расширения не указан")
  // This is false when no values were sent, and spreading false below adds no key. Values that
  // were sent must pass the check, so a bad map is refused and not ignored.
  const values = input.values !== undefined && stringMap(input.values, "Параметры установки должны быть строками")
  return { ...zodezidezScopeRequest(input), id, ...(values && { values }) }
}

export const modeSaveRequest = (value: unknown) => {
  const mode = requiredRecord(recordInput(value).mode, "Режим не указан")
  return { ...zodezidezScopeRequest(value), mode, ...shownRecord(value) }
}

export const modeDeleteRequest = (value: unknown): Settings.ModeDeleteRequest => ({
  ...zodezidezScopeRequest(value),
  id: givenName(recordInput(value).id, "Идентификатор режима не указан"),
})

export const executionSettingsSaveRequest = (value: unknown) => {
  // Unlike the MCP server and mode saves, this one carries no record of what the page was showing.
  const settings = requiredRecord(recordInput(value).settings, "Настройки выполнения не указаны")
  return { ...zodezidezScopeRequest(value), settings }
}

export const projectRuleSaveRequest = (value: unknown): Settings.ProjectRuleSaveRequest => {
  const input = recordInput(value)
  const content = requiredName(input.content, "Текст правила не указан")
  // Exactly 100,000 passes. The length counts UTF-16 units, so a character outside the basic
  // plane, such as most emoji, counts as two.
  if (content.length > 100_000) return refuse("Текст правила не должен превышать 100 000 символов")
  // An absent source gives false, which also decides below whether a title is compulsory.
  const source = input.source !== undefined && givenName(input.source, "Источник правила указан некорректно")
  const revision = input.revision !== undefined && requiredName(input.revision, "Версия правила указана некорректно")
  // A rule without a source must have a title. With a source the title may be left out, but one
  // that is sent is still checked: a source alone passes, and a source with an invalid title is
  // refused.
  const title = (input.title !== undefined || !source) && requiredName(input.title, "Название правила не указано")
  if (title && title.length > 100) return refuse("Название правила не должно превышать 100 символов")
  // Fields that were not sent are left out entirely, so the receiver can tell "not given" from a
  // value.
  const named = { ...(source && { source }), ...(revision && { revision }), ...(title && { title }) }
  return { ...zodezidezScopeRequest(input), ...named, content }
}

export const projectRuleDeleteRequest = (value: unknown): Settings.ProjectRuleDeleteRequest => ({
  ...zodezidezScopeRequest(value),
  source: givenName(recordInput(value).source, "Источник правила не указан"),
})
