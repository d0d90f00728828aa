// The commands of the palette.
import type { PaletteAction } from "../palette/command-palette.svelte"
import type { Panes } from "./panes.svelte.ts"
import type { WindowNavigation } from "./window-navigation.svelte.ts"

/**
 * The sidebar's label is computed when the list is built, so a caller must build it again after a
 * toggle to get the other wording. The methods are passed without their object, which works
 * because they are arrow function fields.
 */
export const paletteActions = (navigation: WindowNavigation, panes: Panes): PaletteAction[] => [
  { id: "new-chat", label: "Новый чат", description: "Начать новый разговор", run: navigation.newChat },
  { id: "browser", label: "Открыть браузер", description: "Показать панель инструментов", run: panes.openRightPanel },
  { id: "settings", label: "Открыть настройки", description: "Настроить Zodez Idez", run: panes.openSettings },
  {
    id: "sidebar",
    label: panes.sidebarOpen ? "Скрыть боковую панель" : "Показать боковую панель",
    description: "Переключить список проектов и чатов",
    run: panes.toggleSidebar,
  },
]
