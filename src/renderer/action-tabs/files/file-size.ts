// A file's size as the user reads it.
const KIB = 1024
const MIB = 1024 * KIB

export const fileSizeText = (bytes: number) =>
  bytes < MIB
    ? `${Math.round(bytes / KIB)} КБ`
    : `${(bytes / MIB).toLocaleString("ru-RU", { maximumFractionDigits: 1 })} МБ`
