/** Accounts at the hosted service, and how people sign in to them. */
import { Data, type Duration, Schema } from "effect"
import type { TransportError } from "effect/http/HttpClientError"

const { String } = Schema

export const AccountID = String.pipe(Schema.brand("AccountID"))
export type AccountID = typeof AccountID.Type
export const OrgID = String.pipe(Schema.brand("OrgID"))
export type OrgID = typeof OrgID.Type
export const AccessToken = String.pipe(Schema.brand("AccessToken"))
export type AccessToken = typeof AccessToken.Type
export const RefreshToken = String.pipe(Schema.brand("RefreshToken"))
export type RefreshToken = typeof RefreshToken.Type
export const DeviceCode = String.pipe(Schema.brand("DeviceCode"))
export type DeviceCode = typeof DeviceCode.Type
export const UserCode = String.pipe(Schema.brand("UserCode"))
export type UserCode = typeof UserCode.Type

/** Never carries tokens. */
export const Info = Schema.Struct({
  id: AccountID,
  email: String,
  /** Of the account's server, as `normalizeServer` writes it. */
  url: String,
  active_org_id: Schema.NullOr(OrgID),
}).annotate({ identifier: "Account" })
export type Info = typeof Info.Type

export const Org = Schema.Struct({ id: OrgID, name: String })
export type Org = typeof Org.Type

/** A sign-in that has begun. */
export interface Login {
  readonly code: DeviceCode
  /** What the person types in. */
  readonly user: UserCode
  /** The page for it. */
  readonly url: string
  readonly server: string
  readonly expiry: Duration.Duration
  /** Between two questions whether the person is done. */
  readonly interval: Duration.Duration
}

export class PollSuccess extends Data.TaggedClass("PollSuccess")<{ readonly email: string }> {}
export class PollPending extends Data.TaggedClass("PollPending") {}
export class PollSlow extends Data.TaggedClass("PollSlow") {}
export class PollExpired extends Data.TaggedClass("PollExpired") {}
export class PollDenied extends Data.TaggedClass("PollDenied") {}
export class PollError extends Data.TaggedClass("PollError")<{ readonly cause: unknown }> {}
export type PollResult = PollSuccess | PollPending | PollSlow | PollExpired | PollDenied | PollError

const failure = { message: String, cause: Schema.optionalKey(Schema.Defect()) }

export class AccountRepoError extends Schema.TaggedError<AccountRepoError>()("AccountRepoError", failure) {}

export class AccountServiceError extends Schema.TaggedError<AccountServiceError>()("AccountServiceError", failure) {}

/** There was no answer at all. */
export class AccountTransportError extends Schema.TaggedError<AccountTransportError>()("AccountTransportError", {
  method: String,
  url: String,
  description: Schema.optionalKey(String),
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  static of({ request: { method, url }, description, cause }: TransportError) {
    return new AccountTransportError({ method, url, cause, ...(description !== undefined && { description }) })
  }

  override get message() {
    return [
      `Could not reach ${this.method} ${this.url}.`,
      "This failed before the server returned an HTTP response.",
      this.description,
      "Check your network, proxy, or VPN configuration and try again.",
    ]
      .filter(Boolean)
      .join("\n")
  }
}

/** One spelling for each server: without slashes at its end, query and fragment. */
export const normalizeServer = (address: string): string => {
  const { origin, pathname } = new URL(address)
  return origin + pathname.replace(/\/+$/, "")
}
