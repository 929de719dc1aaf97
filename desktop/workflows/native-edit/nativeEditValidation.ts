import { naturalNumber } from "@vantelo/contracts/conventions"
import {
  nativeEditExportReceiptSchema,
  type NativeEditExportReceipt,
  type NativeEditPagePlan,
} from "@vantelo/contracts/nativeEdit"
import { nativeFillValidationSchema, type NativeFillValidation } from "@vantelo/contracts/nativeFill"
import * as z from "zod"

const indicator = z.union([z.boolean(), z.number()]).optional()

/** How the exporter says that each slide came about. */
const roundtripSchema = z.object({
  documents: z.array(
    z.object({
      file: z.string(),
      source_slide: z.number(),
      unchanged_refs: naturalNumber,
      edited_refs: naturalNumber,
      deleted_refs: naturalNumber,
      authored_unreferenced: indicator,
      defs_changed: indicator,
    }),
  ),
  source_slide_passthrough: z.object({ slides: z.array(z.number()) }),
  export_summary: z.object({
    output_pages: naturalNumber,
    passthrough: naturalNumber,
    cloned_passthrough: naturalNumber,
    patched: naturalNumber,
    rebuilt: naturalNumber,
  }),
})

const postflightSchema = z.object({
  status: z.string(),
  source: z.object({ authoring_roundtrip: roundtripSchema }),
})

const deliverySchema = z.object({
  errors: z.array(z.object({ code: z.string().optional(), message: z.string().optional() })),
  advisories: z.array(z.object({ code: z.string(), message: z.string() })),
  slides: z.object({ count: naturalNumber }),
})

export interface ExportedDeck {
  /** What the exporter found when it read its deck back. */
  readonly postflight: unknown
  /** What the delivery check has printed. */
  readonly deliveryStdout: string
  readonly fileName: string
  readonly pagePlan: NativeEditPagePlan
  readonly pagePlanPresent: boolean
}

/** What is wrong with the new deck, and the proof that it is the one that was agreed on. */
export const parseNativeEditValidation = (input: ExportedDeck): NativeFillValidation => {
  const { fileName, pagePlan, pagePlanPresent } = input
  const { status, source } = postflightSchema.parse(input.postflight)
  const delivery = deliverySchema.parse(JSON.parse(input.deliveryStdout))
  const roundtripReceipt = receiptFrom(source.authoring_roundtrip, pagePlan, pagePlanPresent)
  const errors = [
    ...(status === "failed" ? [{ code: "postflight_failed", message: "PPTX 回读检查失败" }] : []),
    ...delivery.errors.map(({ code, message }) => ({
      code: code || "delivery_error",
      message: message || "PPTX 交付检查失败",
    })),
    ...(delivery.slides.count === pagePlan.pages.length
      ? []
      : [{ code: "slide_count_mismatch", message: "交付文件页数与确认计划不一致" }]),
  ]
  return nativeFillValidationSchema.parse({
    schemaVersion: 1,
    artifact: { fileName },
    readbackFileName: fileName,
    summary: {
      ok: errors.length > 0 ? 0 : pagePlan.pages.length,
      warning: delivery.advisories.length,
      error: errors.length,
    },
    findings: [
      ...errors.map((finding) => ({ level: "error", ...finding })),
      ...delivery.advisories.map((finding) => ({ level: "warning", ...finding })),
    ],
    roundtripReceipt,
  })
}

/** Holds the exporter's report against the plan. Slides that shall stay must have stayed, others must have changed. */
export const receiptFrom = (
  { documents, source_slide_passthrough: kept, export_summary: summary }: z.infer<typeof roundtripSchema>,
  { pages }: NativeEditPagePlan,
  pagePlanPresent: boolean,
): NativeEditExportReceipt =>
  nativeEditExportReceiptSchema.parse({
    schemaVersion: 1,
    outputPages: summary.output_pages,
    summary: {
      passthrough: summary.passthrough,
      clonedPassthrough: summary.cloned_passthrough,
      patched: summary.patched,
      rebuilt: summary.rebuilt,
    },
    pages: pages.map(({ outputPage, sourceSlide, svgFileName, mode }) => {
      const document = documents.find(({ file }) => file === svgFileName)
      if (document?.source_slide !== sourceSlide) {
        throw new Error("Round-trip receipt changed the confirmed page mapping")
      }
      const isUnchanged = kept.slides.includes(outputPage)
      if (mode === "referenced" && !isUnchanged) throw new Error("A referenced output page was changed during export")
      if (mode === "edited" && isUnchanged) throw new Error("An edited output page was exported as unchanged")
      const { edited_refs: edited, deleted_refs: deleted, authored_unreferenced: added, defs_changed: defs } = document
      const changed = edited || deleted || added || defs ? "rebuilt" : "patched"
      const unchanged = pagePlanPresent ? "cloned-passthrough" : "passthrough"
      return {
        ...{ outputPage, sourceSlide, svgFileName },
        classification: isUnchanged ? unchanged : changed,
        unchangedObjectCount: document.unchanged_refs,
        editedObjectCount: edited,
        deletedObjectCount: deleted,
      }
    }),
  })
