// The sections of the settings, in the order of their list.
import type { LucideIcon } from "@lucide/svelte"
import BookOpen from "@lucide/svelte/icons/book-open"
import CircleUser from "@lucide/svelte/icons/circle-user"
import Gauge from "@lucide/svelte/icons/gauge"
import GitBranch from "@lucide/svelte/icons/git-branch"
import Layers from "@lucide/svelte/icons/layers"
import Palette from "@lucide/svelte/icons/palette"
import Plug from "@lucide/svelte/icons/plug"
import ScrollText from "@lucide/svelte/icons/scroll-text"
import Server from "@lucide/svelte/icons/server"
import Volume2 from "@lucide/svelte/icons/volume-2"

/**
 * What one section needs for its entry in the list and for the head of its page. `value`
 * identifies it, and the navigation keeps that value as its current section.
 */
export interface SettingsSectionInfo {
  value: string
  icon: LucideIcon
  label: string
  description: string
  /** Above the body, where it is not the label. */
  heading?: string
  /** Under the heading. */
  text: string
}

/**
 * Stands outside the array because `sectionInfo` also falls back on it. `as const` keeps `value`
 * as the literal "rules"; as a plain string it would widen SectionValue to string.
 */
const rules = {
  value: "rules",
  icon: ScrollText,
  label: "Правила проекта",
  description: "Общие и локальные правила",
  text: "Пишите правила для всех проектов или только для текущего — агент прочитает их перед следующим сообщением.",
} as const

/**
 * `as const` keeps each `value` literal, and `satisfies` checks the entries without widening them.
 * Annotating the array as SettingsSectionInfo[] instead would turn SectionValue into string, and a
 * misspelt section would compile.
 */
export const sections = [
  {
    value: "account",
    icon: CircleUser,
    label: "Аккаунт и данные",
    description: "Профиль и использование",
    text: "Управляйте профилем, данными и использованием аккаунта.",
  },
  {
    value: "appearance",
    icon: Palette,
    label: "Оформление",
    description: "Тема и фон чата",
    text: "Настройте режим приложения и поверхность переписки.",
  },
  {
    value: "execution",
    icon: Gauge,
    label: "Выполнение",
    description: "Субагенты и лимиты",
    text: "Управляйте поведением агентов, вложенными задачами и лимитами.",
  },
  {
    value: "sound",
    icon: Volume2,
    label: "Уведомления",
    description: "Звук и громкость",
    heading: "Звуковые уведомления",
    text: "Сообщим о вопросах агента, запросах разрешений и завершении ответа.",
  },
  {
    value: "mcp",
    icon: Plug,
    label: "MCP",
    description: "Серверы и подключения",
    text: "Подключайте инструменты к выбранному проекту или ко всем проектам.",
  },
  {
    value: "git",
    icon: GitBranch,
    label: "Git",
    description: "Репозиторий и доступ",
    text: "Подключите текущий проект к удалённому Git-репозиторию.",
  },
  {
    value: "remote-projects",
    icon: Server,
    label: "Удалённые проекты",
    description: "SSH-подключения",
    text: "Проверяйте, подключайте и удаляйте SSH-проекты на этом устройстве.",
  },
  {
    value: "skills",
    icon: BookOpen,
    label: "Навыки",
    description: "Каталог и область создания",
    text: "Просматривайте доступные навыки и создавайте их для всех проектов или только для выбранного.",
  },
  {
    value: "modes",
    icon: Layers,
    label: "Режимы Вельто",
    description: "Основные режимы работы",
    text: "Создавайте и настраивайте режимы работы.",
  },
  rules,
] as const satisfies SettingsSectionInfo[]

/**
 * The union of the values above, from "account" to "rules". Adding or removing an entry changes
 * it, so no second list has to be kept in step.
 */
export type SectionValue = (typeof sections)[number]["value"]

/**
 * `find` may return undefined as far as its type goes, so the fallback completes the return type;
 * a real SectionValue always has its entry. The declared return type also matters: only "sound"
 * has a `heading`, and callers could not read that property from the bare union of literals.
 */
export const sectionInfo = (value: SectionValue): SettingsSectionInfo =>
  sections.find((section) => section.value === value) ?? rules
