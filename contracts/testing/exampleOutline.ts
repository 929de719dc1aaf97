import type { StandardOutlineItem } from "../outline.ts"

export const exampleOutline = (pageCount: number): StandardOutlineItem[] =>
  Array.from({ length: pageCount }, (_, index) => ({
    id: `0190a6e2-7c1b-7def-8abc-${String(index).padStart(12, "0")}`,
    pageNumber: index + 1,
    pageType: "content",
    title: `Page ${index + 1}`,
    purpose: "",
    locked: false,
  }))
