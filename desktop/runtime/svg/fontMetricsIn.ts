/*
 * Reads the table of font widths from a skill pack's folder once per path and hands out the same
 * parsed object on later calls.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { FontMetrics } from "./TextWidths.ts"

const tables = new Map<string, FontMetrics>()

/** The skill pack's table of how wide characters are. */
export const fontMetricsIn = (skillRoot: string): FontMetrics => {
  const path = join(skillRoot, "scripts", "dazlib", "font_metrics.json")
  const metrics = tables.get(path) ?? (JSON.parse(readFileSync(path, "utf8")) as FontMetrics)
  tables.set(path, metrics)
  return metrics
}
