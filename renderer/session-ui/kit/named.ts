/** The name of a control that shows an icon only, for screen readers and as its tooltip. */
export const named = (label: string) => ({ "aria-label": label, title: label }) as const
