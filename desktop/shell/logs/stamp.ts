/** A time as it names folders and archives: "20260912T101500", in UTC. */
export const stamp = (time = new Date()): string => time.toISOString().slice(0, 19).replaceAll(/[-:]/g, "")
