// The two ways in which a prompt is delivered.
import { Schema } from "effect"

/**
 * How a prompt joins a session that is running: `steer` enters the running turn at its next step, `queue` waits until
 * the session has nothing else to do.
 */
export const SessionDelivery = Schema.Literals(["steer", "queue"])
export type SessionDelivery = typeof SessionDelivery.Type
