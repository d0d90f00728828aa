/** The two sounds of the page: the agent needs the user, and a run ended well. `scripts/make-sounds.ts` writes the files. */
import { clampVolume } from "./volume.ts"

export interface SoundSettings {
  enabled: boolean
  volume: number
}

const notificationSounds: SoundSettings = { enabled: true, volume: 0.5 }

export function configureNotificationSounds({ enabled, volume }: SoundSettings): void {
  notificationSounds.enabled = enabled
  notificationSounds.volume = clampVolume(volume)
}

export function playNotificationSound(): void {
  play("/sounds/notification.wav")
}

export function playCelebrationSound(): void {
  play("/sounds/celebration.wav")
}

function play(file: string): void {
  const { enabled, volume } = notificationSounds
  if (!enabled || volume === 0 || typeof Audio === "undefined") return
  const audio = new Audio(file)
  audio.volume = volume
  // A sound only accompanies what the screen shows anyway, so a refused start is nothing to report.
  audio.play().catch(() => {})
}
