/** Chromium's names for failed loads and their numbers, as far as an application's own pages can meet them. */
const codes: Readonly<Record<string, number>> = {
  "net::ERR_FAILED": -2,
  "net::ERR_ABORTED": -3,
  "net::ERR_TIMED_OUT": -7,
  "net::ERR_ACCESS_DENIED": -10,
  "net::ERR_BLOCKED_BY_CLIENT": -20,
  "net::ERR_CONNECTION_CLOSED": -100,
  "net::ERR_CONNECTION_RESET": -101,
  "net::ERR_CONNECTION_REFUSED": -102,
  "net::ERR_NAME_NOT_RESOLVED": -105,
  "net::ERR_ADDRESS_UNREACHABLE": -109,
  "net::ERR_INVALID_URL": -300,
  "net::ERR_UNKNOWN_URL_SCHEME": -302,
  "net::ERR_EMPTY_RESPONSE": -324,
}

export const failed = "net::ERR_FAILED"

export const networkErrorCode = (name: string): number => codes[name] ?? -2
