// The in-app browser: what it opens, its screenshots, and the messages between the page and the annotation script
// that runs inside every embedded view.
import type { BrowserTarget } from "./chat.ts"
import type { Ready, Unavailable } from "./common.ts"
import type { WorkspaceRequest } from "./workspace.ts"

/** Without a target, the project's own start page. */
export type ProjectBrowserRequest = WorkspaceRequest & { target?: BrowserTarget | undefined }

export type ProjectBrowserResult = Ready<{ url: string; target: BrowserTarget }> | Unavailable

/** Whole pixels of a view's viewport. */
export interface BrowserRect {
  x: number
  y: number
  width: number
  height: number
}

export interface BrowserScreenshot {
  dataUrl: string
  /** The PNG's size in bytes. */
  size: number
}

export interface AnnotationSelection {
  url: string
  title: string
  /** Reads like a CSS selector, but leaves out everything between the root and the nearest element with an id. */
  elementPath: string
  elementLabel: string
  bounds: BrowserRect
  cursor: { x: number; y: number }
}

/** An operation is a positive whole number that the page raises with every start and every cancel. */
export const ANNOTATION_MESSAGES = {
  /** To the script, with an operation. */
  start: "durev-odirazi-annotation:start",
  cancel: "durev-odirazi-annotation:cancel",
  /** To the script; answered by `ready`, which also comes once when a document loads. */
  ping: "durev-odirazi-annotation:ping",
  ready: "durev-odirazi-annotation:ready",
  /** From the script, with the operation of the start; `selected` has the selection before it. */
  started: "durev-odirazi-annotation:started",
  selected: "durev-odirazi-annotation:selected",
  cancelled: "durev-odirazi-annotation:cancelled",
} as const
