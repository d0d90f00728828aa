// The chat background and the notification switches of this machine's user, shared by all windows.
import { clampVolume } from "../kit/sound/volume.ts"
import { PersistedValue } from "./persisted.svelte.ts"

/**
 * Both the type and the runtime check below come from this list, so a name added here is accepted
 * in both.
 */
const chatBackgrounds = ["plain", "mist", "dusk", "midnight"] as const

export type ChatBackground = (typeof chatBackgrounds)[number]

export interface AppPreferences {
  chatBackground: ChatBackground
  notificationSoundEnabled: boolean
  /** From 0 to 1. */
  notificationVolume: number
  systemNotificationsEnabled: boolean
}

const defaults: AppPreferences = {
  chatBackground: "plain",
  notificationSoundEnabled: true,
  notificationVolume: 1,
  systemNotificationsEnabled: true,
}

const isChatBackground = (value: unknown): value is ChatBackground =>
  chatBackgrounds.some((background) => background === value)

/** The whole record or nothing: a damaged one is not repaired field by field. */
function parseAppPreferences(text: string): AppPreferences | undefined {
  let stored: Record<string, unknown>
  try {
    // The spread turns any JSON value into a record: `null` or `5` becomes an empty one, which
    // then fails the background check instead of throwing.
    stored = { ...JSON.parse(text) }
  } catch {
    return undefined
  }
  // Only this last switch may be missing, and then counts as on. A stored `null` is not replaced
  // by the default and rejects the record.
  const { chatBackground, notificationSoundEnabled, notificationVolume, systemNotificationsEnabled = true } = stored
  // Only the type is checked here. A number out of range does not reject the record, as it goes
  // through `clampVolume` below.
  if (!isChatBackground(chatBackground) || typeof notificationVolume !== "number") return undefined
  if (typeof notificationSoundEnabled !== "boolean" || typeof systemNotificationsEnabled !== "boolean") return undefined
  return {
    chatBackground,
    notificationSoundEnabled,
    notificationVolume: clampVolume(notificationVolume),
    systemNotificationsEnabled,
  }
}

export class AppPreferencesStore {
  readonly #stored = new PersistedValue("roduz.eza-ruvidozadid.a1", defaults, parseAppPreferences)

  get chatBackground() {
    return this.#stored.value.chatBackground
  }
  get notificationSoundEnabled() {
    return this.#stored.value.notificationSoundEnabled
  }
  get notificationVolume() {
    return this.#stored.value.notificationVolume
  }
  get systemNotificationsEnabled() {
    return this.#stored.value.systemNotificationsEnabled
  }

  /**
   * Arrow fields keep `this`, so a screen can pass a setter on as a bare callback.
   */
  setChatBackground = (chatBackground: ChatBackground) => this.#change({ chatBackground })
  setNotificationSoundEnabled = (enabled: boolean) => this.#change({ notificationSoundEnabled: enabled })
  setNotificationVolume = (volume: number) => this.#change({ notificationVolume: clampVolume(volume) })
  setSystemNotificationsEnabled = (enabled: boolean) => this.#change({ systemNotificationsEnabled: enabled })
  reset = () => this.#stored.reset()

  /**
   * Assigns a new record instead of changing the old one in place. Fields not named in `change`
   * keep their current values.
   */
  #change(change: Partial<AppPreferences>) {
    this.#stored.value = { ...this.#stored.value, ...change }
  }
}

export const appPreferences = new AppPreferencesStore()
