import type { Tokens } from "../../foundation/login/askProvider.ts"
import { readObject } from "../../foundation/network/readObject.ts"

type Claims = Readonly<Record<string, any>>

const parseJwtClaims = (token = ""): Claims | undefined => {
  const pieces = token.split(".")
  return pieces.length === 3 ? readObject(Buffer.from(pieces[1]!, "base64url").toString()) : undefined
}

const accountIdIn = (claims: Claims | undefined): string | undefined => {
  const found =
    claims?.["chatgpt_account_id"] ||
    claims?.["https://api.openai.com/auth"]?.chatgpt_account_id ||
    claims?.["organizations"]?.[0]?.id
  return typeof found === "string" ? found : undefined
}

/** The ChatGPT account behind a login. Nobody checks the signature: the tokens come from the server that issued them. */
export const accountIdOf = ({ id_token, access_token }: Tokens): string | undefined =>
  accountIdIn(parseJwtClaims(id_token)) ?? accountIdIn(parseJwtClaims(access_token))
