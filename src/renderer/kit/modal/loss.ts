// The words of the question before something is lost, by what that is. A message that the agent has not got is no change
// of the project: asked whether to undo changes, the user would think of the agent's.

const QUESTIONS = {
  edits: {
    title: "Отменить изменения?",
    description: "Несохранённые изменения будут потеряны.",
    confirmLabel: "Отменить изменения",
  },
  messages: {
    title: "Сообщение не отправлено",
    description: "Если продолжить, неотправленное сообщение будет потеряно.",
    confirmLabel: "Продолжить без отправки",
  },
  both: {
    title: "Отменить изменения?",
    description: "Несохранённые изменения и неотправленные сообщения будут потеряны.",
    confirmLabel: "Отменить изменения",
  },
}

export type Loss = keyof typeof QUESTIONS

export const questionAbout = (loss: Loss) => QUESTIONS[loss]

/** Tells of each thing that is lost whether it is a message. */
export function lossOf(areMessages: readonly boolean[]): Loss {
  if (!areMessages.includes(true)) return "edits"
  return areMessages.includes(false) ? "both" : "messages"
}
