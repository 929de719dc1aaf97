/** How large a picture may be for a model, as the user's configuration says. */
import type * as ConfigAttachmentV1 from "../../config/document/ConfigAttachmentV1.ts"

export const MAX_BASE64_BYTES = 5 * 1024 * 1024

export interface ImageLimits {
  /** Whether pictures over the limits are made smaller. */
  readonly autoResize: boolean
  readonly maxWidth: number
  readonly maxHeight: number
  /** Of the picture as base64 text. */
  readonly maxBase64Bytes: number
}

export const limitsOf = (settings: typeof ConfigAttachmentV1.Image.Type = {}): ImageLimits => ({
  autoResize: settings.auto_resize ?? true,
  maxWidth: settings.max_width ?? 2000,
  maxHeight: settings.max_height ?? 2000,
  maxBase64Bytes: settings.max_base64_bytes ?? MAX_BASE64_BYTES,
})
