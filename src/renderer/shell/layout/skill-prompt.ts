/** The draft, introduced by the request to use a skill. */
export const promptWithSkill = (skill: string, draft: string) =>
  `Используй навык «${skill.replace(/[\r\n]+/g, " ").trim()}» для следующей задачи:\n\n${draft.trim() ? draft : ""}`
