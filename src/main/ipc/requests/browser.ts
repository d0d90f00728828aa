// Checks the in-app browser's requests. These answer no value instead of refusing, and the handler answers neutrally.
import type { BrowserRect } from "../../../bridge/records/browser.ts"
import { normalizeBrowserUrl } from "../../util/browser-target.ts"
import { isNonNegativeSafeInteger, isPositiveSafeInteger } from "../../util/integers.ts"
import { recordInput, textInput } from "./input.ts"

const MAX_BROWSER_SCREENSHOT_PIXELS = 32 * 1024 * 1024

/** The normalised address when it is HTTP or HTTPS, else the empty text. */
export const safeBrowserUrl = (value: unknown) => normalizeBrowserUrl(textInput(value))

export const browserScreenshotCrop = (value: unknown): BrowserRect | undefined => {
  const { x, y, width, height } = recordInput(value)
  if (!isNonNegativeSafeInteger(x) || !isNonNegativeSafeInteger(y)) return undefined
  if (!isPositiveSafeInteger(width) || !isPositiveSafeInteger(height)) return undefined
  return width * height > MAX_BROWSER_SCREENSHOT_PIXELS ? undefined : { x, y, width, height }
}
