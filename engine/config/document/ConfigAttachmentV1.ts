/** Limits for what a user attaches to a message. */
import { Schema } from "effect"
import { PositiveInt, setting } from "./values.ts"

/**
 * The defaults are only words in these descriptions; editing a number here changes no limit.
 * 5242880 is 5 × 1024 × 1024 and counts base64 text, so it holds about 3.9 million bytes of image.
 */
export const Image = Schema.Struct({
  auto_resize: setting(Schema.Boolean, "Resize images over the limits before they are sent; on by default"),
  max_width: setting(PositiveInt, "Largest width in pixels, 2000 by default"),
  max_height: setting(PositiveInt, "Largest height in pixels, 2000 by default"),
  max_base64_bytes: setting(PositiveInt, "Largest base64 payload of one image, 5242880 bytes by default"),
}).annotate({ identifier: "ImageAttachmentConfig" })

export const Info = Schema.Struct({ image: setting(Image, "Limits for images") }).annotate({
  identifier: "AttachmentConfig",
})
