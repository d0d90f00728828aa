// The time of day under a message.

const format = new Intl.DateTimeFormat("ru-RU", { hour: "2-digit", minute: "2-digit" })

export function timeLabel(time: number | undefined) {
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? "" : format.format(date)
}
