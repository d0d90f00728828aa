/** The words in which groups of tool calls are summed up, for each kind of activity. */
import type { ActivityKind } from "./classify.ts"

/**
 * Each state is a key into the wording tables of a kind. Only `verbs` must cover all three, so a
 * new state is a type error in each entry until it has a verb there, while `texts` and
 * `beforeCount` may leave it out.
 */
export type SummaryState = "completed" | "active" | "error"

/**
 * The wording of one kind of activity. A verb such as "Получаю страницу" already names a single
 * object, so a number cannot follow it; `beforeCount` then holds the shorter "Получаю", which
 * gives "Получаю 3 страницы". A state found in neither `texts` nor `beforeCount`, such as a
 * browser error, has only its verb, with no wording for a count.
 */
interface Vocabulary {
  /**
   * Some are bare verbs that need an object ("Прочитал"), others whole statements ("Поиск не
   * удался"). Check which one an entry holds before putting a noun after it.
   */
  verbs: Record<SummaryState, string>
  /**
   * The forms Russian needs after a number: 1 or 21 "файл", 2 to 4 "файла", 5 to 20 "файлов". They
   * are in the accusative, since they mostly follow a verb: "Выполнил 1 команду", not "команда".
   */
  noun: [one: string, few: string, many: string]
  /** "{}" stands for the counted noun. A state without texts reads as its verb. */
  texts: Partial<Record<SummaryState, [one: string, several: string]>>
  /** For a state without texts: the words that can stand before a count. */
  beforeCount?: Partial<Record<SummaryState, string>>
}

/**
 * Stands in as the error verb of kinds that have no failure wording of their own. None of them has
 * an error entry in `texts` or `beforeCount`, so the sentence is never combined with a number.
 */
export const TOOL_FAILED = "Инструмент завершился с ошибкой"

export const VOCABULARY: Record<ActivityKind, Vocabulary> = {
  reading: {
    verbs: { completed: "Прочитал", active: "Читаю", error: "Не удалось прочитать" },
    noun: ["файл", "файла", "файлов"],
    texts: {
      completed: ["Прочитал файл", "Прочитал {}"],
      active: ["Читаю файл", "Читаю {}"],
      error: ["Не удалось прочитать файл", "Не удалось прочитать {}"],
    },
  },
  editing: {
    verbs: { completed: "Отредактировал", active: "Редактирую", error: "Не удалось отредактировать" },
    noun: ["файл", "файла", "файлов"],
    texts: {
      completed: ["Отредактировал файл", "Отредактировал {}"],
      active: ["Редактирую файл", "Редактирую {}"],
      error: ["Не удалось отредактировать файл", "Не удалось отредактировать {}"],
    },
  },
  checking: {
    verbs: { completed: "Выполнил", active: "Проверяю", error: "Ошибка проверки" },
    noun: ["проверку", "проверки", "проверок"],
    texts: {
      completed: ["Выполнил проверку", "Выполнил {}"],
      active: ["Проверяю", "Проверяю {}"],
      error: ["Проверка не прошла", "Не прошли {}"],
    },
  },
  running: {
    verbs: { completed: "Выполнил", active: "Выполняю команду", error: "Команда завершилась с ошибкой" },
    noun: ["команду", "команды", "команд"],
    texts: {
      completed: ["Выполнил команду", "Выполнил {}"],
      active: ["Выполняю команду", "Выполняю {}"],
      error: ["Команда завершилась с ошибкой", "{} завершились с ошибкой"],
    },
  },
  searching: {
    verbs: { completed: "Выполнил", active: "Ищу", error: "Поиск не удался" },
    noun: ["поиск", "поиска", "поисков"],
    texts: {
      completed: ["Выполнил поиск", "Выполнил {}"],
      active: ["Выполняю поиск", "Выполняю {}"],
      error: ["Поиск не удался", "Не удалось выполнить {}"],
    },
  },
  browser: {
    verbs: { completed: "Открыл", active: "Открываю в браузере", error: "Не удалось открыть браузер" },
    noun: ["страницу", "страницы", "страниц"],
    texts: { completed: ["Открыл страницу", "Открыл {}"] },
    beforeCount: { active: "Открываю в браузере" },
  },
  fetching: {
    verbs: { completed: "Получил", active: "Получаю страницу", error: "Не удалось получить страницу" },
    noun: ["страницу", "страницы", "страниц"],
    texts: { completed: ["Получил страницу", "Получил {}"] },
    beforeCount: { active: "Получаю", error: "Не удалось получить" },
  },
  task: {
    verbs: { completed: "Завершил", active: "Выполняю задачу", error: "Задача завершилась с ошибкой" },
    noun: ["задачу", "задачи", "задач"],
    texts: { completed: ["Завершил задачу", "Завершил {}"] },
    beforeCount: { active: "Выполняю" },
  },
  todo: {
    verbs: { completed: "Обновил", active: "Обновляю задачи", error: TOOL_FAILED },
    noun: ["инструмент", "инструмента", "инструментов"],
    texts: { completed: ["Обновил задачи", "Обновил задачи"] },
  },
  question: {
    verbs: { completed: "Уточнил", active: "Уточняю вопрос", error: TOOL_FAILED },
    noun: ["вопрос", "вопроса", "вопросов"],
    texts: { completed: ["Уточнил вопрос", "Уточнил {}"] },
    beforeCount: { active: "Уточняю" },
  },
  skill: {
    verbs: { completed: "Подключил", active: "Подключаю навык", error: TOOL_FAILED },
    noun: ["навык", "навыка", "навыков"],
    texts: { completed: ["Подключил навык", "Подключил {}"] },
    beforeCount: { active: "Подключаю" },
  },
  planning: {
    verbs: { completed: "Перешёл", active: "Перехожу к плану", error: TOOL_FAILED },
    noun: ["инструмент", "инструмента", "инструментов"],
    texts: { completed: ["Перешёл к плану", "Перешёл к плану"] },
  },
  tool: {
    verbs: { completed: "Выполнил", active: "Выполняю", error: TOOL_FAILED },
    noun: ["инструмент", "инструмента", "инструментов"],
    texts: { completed: ["Выполнил действие", "Выполнил {}"] },
    beforeCount: { active: "Выполняю" },
  },
}
