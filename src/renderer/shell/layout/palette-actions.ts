// The commands of the palette.
import type { AppController } from "../../state/app/app-controller.ts"
import type { PaletteAction } from "../palette/command-palette.svelte"
import type { Panes } from "./panes.svelte.ts"

export const paletteActions = (app: AppController, panes: Panes): PaletteAction[] => [
  { id: "new-chat", label: "Новый чат", description: "Начать новый разговор", run: app.newChat },
  { id: "browser", label: "Открыть браузер", description: "Показать панель инструментов", run: panes.openRightPanel },
  { id: "settings", label: "Открыть настройки", description: "Настроить Zodez Idez", run: panes.openSettings },
  {
    id: "sidebar",
    label: panes.sidebarOpen ? "Скрыть боковую панель" : "Показать боковую панель",
    description: "Переключить список проектов и чатов",
    run: panes.toggleSidebar,
  },
]
