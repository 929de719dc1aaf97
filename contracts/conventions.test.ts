import { expect, it } from "vitest"
import * as z from "zod"
import {
  identifierSchema,
  naturalNumber,
  previewUrlSchema,
  sha256Schema,
  timestampSchema,
  trimmedText,
  utcTimestampSchema,
  uuidSchema,
} from "./conventions.ts"
import { issuesOf } from "./testing/issuesOf.ts"

const digits = "0123456789abcdef".repeat(4)

it.each([
  [
    "a timestamp",
    timestampSchema,
    {
      accepted: [
        "2024-02-29T09:30Z",
        "2026-01-31T23:59:59Z",
        "2026-01-31T23:59:59.123456+05:30",
        "2000-02-29T00:00-11:00",
      ],
      refused: [
        "2023-02-29T09:30Z",
        "1900-02-29T09:30Z",
        "2026-04-31T09:30Z",
        "2026-01-31T09:30",
        "2026-01-31",
        "2026-01-31T24:00Z",
        "2026-01-31 09:30Z",
        "2026-01-31T09:30Z\n",
        0,
      ],
    },
  ],
  [
    "a UTC timestamp",
    utcTimestampSchema,
    { accepted: ["2026-01-31T09:30:00.000Z"], refused: ["2026-01-31T09:30:00+00:00"] },
  ],
  [
    "a UUID",
    uuidSchema,
    {
      accepted: [
        "0190a6E2-7c1b-7def-8abc-0123456789AB",
        "00000000-0000-0000-0000-000000000000",
        "ffffffff-ffff-ffff-ffff-ffffffffffff",
      ],
      refused: [
        "0190a6e2-7c1b-9def-8abc-0123456789ab",
        "0190a6e2-7c1b-7def-7abc-0123456789ab",
        "0190a6e27c1b7def8abc0123456789ab",
      ],
    },
  ],
  ["a SHA-256", sha256Schema, { accepted: [digits], refused: [digits.toUpperCase(), digits.slice(1), `${digits}\n`] }],
  ["a whole number", naturalNumber, { accepted: [0, 2 ** 53 - 1], refused: [-1, 0.5, 2 ** 53, Infinity, NaN, "1"] }],
  ["an identifier", identifierSchema, { accepted: ["a", ` ${"a".repeat(160)}\n`], refused: [" \n ", "a".repeat(161)] }],
  [
    "a preview",
    previewUrlSchema,
    {
      accepted: ["data:image/svg+xml;base64,PHN2Zy8+", "data:image/png;base64,AA=="],
      refused: [
        "data:image/png;base64,",
        "data:image/png;charset=utf-8;base64,AA",
        "data:text/html;base64,AA",
        "https://example.com/a.png",
      ],
    },
  ],
])("%s is told from what only looks like one", (_, schema, { accepted, refused }) => {
  const passes = (value: unknown) => schema.safeParse(value).success
  expect(accepted.filter((value) => !passes(value))).toEqual([])
  expect(refused.filter(passes)).toEqual([])
})

it("trimmed text is stored without its white space, and its bounds count UTF-16 code units", () => {
  expect(trimmedText(1, 4).parse("\r\n 👍👍\t")).toBe("👍👍")
  expect(trimmedText(1, 3).safeParse("👍👍").success).toBe(false)
  expect(trimmedText(1).parse("cut 👍".slice(0, 5))).toBe("cut \ufffd")
})

const handoutSchema = z
  .strictObject({
    title: trimmedText(2),
    kind: z.enum(["paper", "web"]),
    pages: naturalNumber,
    sentAt: timestampSchema.optional(),
  })
  .refine(({ pages }) => pages > 0, { path: ["pages"], message: "nothing to hand out" })
  .refine(({ kind, sentAt }) => kind === "web" || sentAt, { path: ["sentAt"], message: "paper must be sent" })

it.each([
  [
    "together with each other",
    { title: "Plan", kind: "paper", pages: 0 },
    ["pages: nothing to hand out", "sentAt: paper must be sent"],
  ],
  [
    "beside broken bounds and patterns",
    { title: "P", kind: "web", pages: -1, sentAt: "today" },
    ["title", "pages", "sentAt", "pages: nothing to hand out"],
  ],
  [
    "beside unlisted fields",
    { title: "Plan", kind: "web", pages: 0, colour: "red" },
    ["colour", "pages: nothing to hand out"],
  ],
  ["not without a field", { title: "Plan", pages: 0 }, ["kind"]],
  ["not with a field of the wrong kind", { title: "Plan", kind: "stone", pages: 0 }, ["kind"]],
])("rules across fields report %s", (_, handout, issues) => {
  expect(issuesOf(handoutSchema, handout)).toEqual(issues)
})
