/** Brings a volume into 0 to 1; one that is not finite counts as full. */
export function clampVolume(volume: number): number {
  return Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) : 1
}
