export type TemplateValues = Readonly<Record<string, string | number | boolean | undefined>>

/** Fills `{{name}}` placeholders. One without a value becomes empty; without any values the text stays as it is. */
export const resolveTemplate = (text: string, values?: TemplateValues): string =>
  values ? text.replace(/\{\{\s*([^}]+?)\s*\}\}/g, (_, name: string) => String(values[name] ?? "")) : text
