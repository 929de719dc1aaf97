/*
 * Checks a request's signature by making it anew: the request is put in canonical form, hashed,
 * and signed with a key derived from the secret, and the hex result must equal the one in the
 * `authorization` header. `claimsAwsSignature` looks at the start of that header alone.
 */
import { createHash, createHmac } from "node:crypto"
import type { IncomingMessage } from "node:http"

const hash = (text: string) => createHash("sha256").update(text).digest("hex")
const sign = (key: string | Buffer, text: string) => createHmac("sha256", key).update(text).digest()

/** Stricter than the platform's own. */
const encode = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)

const authorization =
  /^AWS4-HMAC-SHA256 Credential=[^/]+\/(\d+)\/([\w-]+)\/(\w+)\/aws4_request, ?SignedHeaders=([\w;-]+), ?Signature=(\w+)$/

export const claimsAwsSignature = ({ headers }: IncomingMessage) => headers.authorization?.startsWith("AWS4-") ?? false

/** Whether a request bears the signature that this secret makes of it, as AWS checks it. */
export const isSignedForAws = ({ method, url = "/", headers }: IncomingMessage, body: string, secret: string) => {
  const [, day, region, service, names, signature] = authorization.exec(headers.authorization ?? "") ?? []
  if (!day || !region || !service || !names) return false
  const { pathname, searchParams } = new URL(url, "http://localhost")
  const query = [...searchParams].map(([name, value]) => `${encode(name)}=${encode(value)}`).toSorted()
  // The order of these lines is fixed, as both sides hash them. `pathname` comes encoded and is
  // encoded once more, so `%3A` becomes `%253A`. The empty entry leaves a blank line after the
  // headers.
  const canonical = [
    method,
    pathname.split("/").map(encode).join("/"),
    query.join("&"),
    ...names.split(";").map((name) => `${name}:${String(headers[name]).trim().replace(/ +/g, " ")}`),
    "",
    names,
    hash(body),
  ].join("\n")
  const scope = [day, region, service, "aws4_request"]
  // Each result is the key for the next part: the prefixed secret signs the day, that signs the
  // region, then come the service and the closing word.
  const key = scope.reduce<string | Buffer>(sign, `AWS4${secret}`)
  const claim = ["AWS4-HMAC-SHA256", headers["x-amz-date"], scope.join("/"), hash(canonical)].join("\n")
  return sign(key, claim).toString("hex") === signature
}
