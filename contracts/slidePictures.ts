import * as z from "zod"
import { channel } from "./channel.ts"
import { positiveInteger, previewUrlSchema } from "./conventions.ts"
import { responseOf } from "./envelope.ts"
import { vanteloWorkspaceErrorResponseSchema, vanteloWorkspaceProjectRequestSchema } from "./workspace.ts"

/** A slide of any project, small, as people see it while their deck grows. */
export type SlidePicture = z.infer<typeof slidePictureSchema>
export const slidePictureSchema = z.strictObject({
  pageNumber: positiveInteger,
  picture: previewUrlSchema,
})

export const vanteloSlidePicturesResponseSchema = responseOf(
  z.object({ slides: z.array(slidePictureSchema) }),
  vanteloWorkspaceErrorResponseSchema,
)

export const slidePictureChannels = {
  slidePictures: channel(
    "vantelo:workspace:slide-pictures",
    () => vanteloWorkspaceProjectRequestSchema,
    () => vanteloSlidePicturesResponseSchema,
    ["INVALID_REQUEST", "PROJECT_NOT_FOUND", "WORKSPACE_QUERY_FAILED"],
  ),
} as const
