import type { Variables } from "../../foundation/instance/Env.ts"
import { requireHostPart } from "../hostPart.ts"

/** Whether the server's name goes on behind a placeholder: `https://${ACCOUNT}.example/`. */
const isWithinHost = (address: string, start: number, end: number) =>
  /^[a-z][\w+.-]*:\/\/[^/?#]*$/i.test(address.slice(0, start)) && /^[^/?#:]/.test(address.slice(end))

/** `${NAME}` stands for a value of the provider's loader or for a variable. What nobody knows stays. */
export const fillIn = (address: string, values: Readonly<Record<string, string>>, environment: Variables) =>
  address.replace(/\$\{([^}]+)\}/g, (placeholder, name: string, start: number) => {
    const value = (Object.hasOwn(values, name) ? values[name] : undefined) ?? environment[name]
    if (value === undefined) return placeholder
    return isWithinHost(address, start, start + placeholder.length) ? requireHostPart(value) : value
  })
