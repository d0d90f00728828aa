// The action tabs panel, with its editor and terminal, is loaded when a panel first opens.

import type { Component } from "svelte"
import { toasts } from "../../kit/index.ts"
import type { ActionTabsPanelProps } from "./panel-props.ts"

export class PanelLoader {
  component = $state.raw<Component<ActionTabsPanelProps>>()

  /** After a failure the panels stay empty, and the next opening tries again. */
  async load() {
    try {
      const module = await import("../../action-tabs/action-tabs-panel.svelte")
      this.component ??= module.default
    } catch (error) {
      console.error("The action tabs panel could not be loaded", error)
      toasts.error("Не удалось загрузить панель")
    }
  }
}
