// The time of day under a message.

// Made when first needed: the first date format of a page loads the locale's data, which would delay the start.
let format: Intl.DateTimeFormat | undefined

export function timeLabel(time: number | undefined) {
  format ??= new Intl.DateTimeFormat("ru-RU", { hour: "2-digit", minute: "2-digit" })
  const date = new Date(time ?? Number.NaN)
  return Number.isNaN(date.getTime()) ? "" : format.format(date)
}
