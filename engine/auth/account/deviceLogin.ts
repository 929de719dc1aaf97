/** What every login to the hosted service says and reads. */

export const client_id = "tessaret-cli"

export const deviceGrant = "urn:ietf:params:oauth:grant-type:device_code"

/** Where the person types in the code. The server may tell a path or the whole address. */
export const pageOf = (server: string, page: string): string => {
  const address = URL.parse(page) ?? new URL(`${server}/${page.replace(/^\/+/, "")}`)
  return address.href
}
