// Ties the log lines, exported records and spans of one process together.
import { randomUUID } from "node:crypto"

export const runID = randomUUID().slice(0, 8)
