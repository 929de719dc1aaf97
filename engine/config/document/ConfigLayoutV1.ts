import { Schema } from "effect"

/** Kept for older documents: the layout is always stretch. */
export const Layout = Schema.Literals(["auto", "stretch"]).annotate({ identifier: "LayoutConfig" })
