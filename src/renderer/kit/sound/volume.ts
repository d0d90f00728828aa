/** Brings a volume into 0 to 1; one that is not finite counts as full. */
import { clamp } from "../clamp.ts"
export function clampVolume(volume: number): number {
  return Number.isFinite(volume) ? clamp(volume, 0, 1) : 1
}
