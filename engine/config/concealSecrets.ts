import { isSecretName } from "../foundation/secrets.ts"

const textUnderKey = /(?<="([^"\n]*)"\s*:\s*")(?:[^"\\\n]|\\.)+/g

/** Blots out the texts under keys that name a secret. Lines and columns stay where they are. */
export const concealSecrets = (json: string): string =>
  json.replace(textUnderKey, (text: string, key: string) => (isSecretName(key) ? "*".repeat(text.length) : text))
