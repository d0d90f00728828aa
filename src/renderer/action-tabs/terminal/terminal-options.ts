// The look of the terminal widget, which takes plain values and cannot read the page's tokens.

export const TERMINAL_OPTIONS = {
  cursorBlink: true,
  convertEol: true,
  fontFamily: "ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, monospace",
  fontSize: 12,
  lineHeight: 1.4,
  // Programs choose their colours for a dark screen: on a light one bright green and cyan would vanish.
  minimumContrastRatio: 4.5,
}

export const terminalTheme = (dark: boolean) =>
  dark
    ? { background: "#171717", foreground: "#f5f5f5", cursor: "#e5e5e5", selectionBackground: "#3f3f46" }
    : { background: "#ffffff", foreground: "#27272a", cursor: "#3f3f46", selectionBackground: "#a1a1aa66" }
