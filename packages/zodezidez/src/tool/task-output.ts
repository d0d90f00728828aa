// How the model reads what became of a task. The identifier in it continues the task later.
import type { SessionID } from "@zodezidez/schema/session-id"

export type State = "running" | "completed" | "error"

export interface Output {
  readonly sessionID: SessionID
  readonly state: State
  /**
   * Without it the line is left out altogether, not left empty.
   */
  readonly summary?: string
  readonly text: string
}

/**
 * A completed task with the text "ok" and no summary gives five lines: the opening task tag, the
 * opening result tag, "ok" and the two closing tags. A running task uses the result tag too, so
 * only the state tells whether the text is an answer.
 */
export const renderOutput = ({ sessionID, state, summary, text }: Output) => {
  const tag = state === "error" ? "task_error" : "task_result"
  return [
    `<task id="${sessionID}" state="${state}">`,
    ...(summary === undefined ? [] : [`<summary>${summary}</summary>`]),
    `<${tag}>`,
    text,
    `</${tag}>`,
    "</task>",
  ].join("\n")
}

/**
 * Shared by both messages below, so that the rule is the same for a new task and for an updated
 * one.
 */
const apart =
  "DO NOT sleep, poll for progress, ask the task for status, or duplicate this task's work — avoid working with the same files or topics it is using."

export const BACKGROUND_STARTED = [
  "The task is working in the background. You will be notified automatically when it finishes.",
  apart,
  "Work on non-overlapping tasks, or briefly tell the user what you launched and end your response.",
].join("\n")

export const BACKGROUND_UPDATED = [
  "Additional context sent to the running background task.",
  "The task is still working in the background. You will be notified automatically when it finishes.",
  apart,
  "Work on non-overlapping tasks, or briefly tell the user what you sent and end your response.",
].join("\n")
