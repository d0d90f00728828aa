// The titles that sessions get before anybody names them.

const defaultTitle = /^(?:New|Child) session - \d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}\.\d{3}Z$/

export const makeDefaultTitle = (isChild: boolean, now: number) =>
  `${isChild ? "Child" : "New"} session - ${new Date(now).toISOString()}`

/** Whether a title is still the one that the session was created with. */
export const isDefaultTitle = (title: string) => defaultTitle.test(title)

export const getForkedTitle = (title: string) => {
  const [, base, count] = /^(.+) \(fork #(\d+)\)$/s.exec(title) ?? []
  return base === undefined ? `${title} (fork #1)` : `${base} (fork #${Number(count) + 1})`
}
