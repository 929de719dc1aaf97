/*
 * Sends real HTTP requests to a parcel office and checks both directions: `/send` brings a parcel
 * to the receiver, `/collect` fetches one that was kept.
 */
import { expect, test } from "vitest"
import { ParcelOffice } from "./ParcelOffice.ts"

test("only who knows the secret of a mailbox can send to it and collect from it, and each parcel once", async () => {
  const office = new ParcelOffice()
  const received: string[] = []
  const mailbox = office.open((parcel) => received.push(parcel.toString()))
  const id = mailbox.keep(Buffer.from("from the host"))
  const post = async (path: string, body: string) => {
    const response = await fetch((await office.address()) + path, { method: "POST", body })
    return [response.status, await response.text()]
  }
  try {
    // As long as a real secret, so it is refused for being unknown and not for being short.
    expect(await post("/send", `${"0".repeat(mailbox.secret.length)}text`)).toEqual([403, ""])
    expect(await post("/collect", `${"0".repeat(mailbox.secret.length)}${id}`)).toEqual([403, ""])
    expect(await post("/send", `${mailbox.secret}from the page`)).toEqual([204, ""])
    // The office replies 204 only after the receiver is done, so no waiting is needed here.
    expect(received).toEqual(["from the page"])
    expect(await post("/collect", mailbox.secret + id)).toEqual([200, "from the host"])
    expect(await post("/collect", mailbox.secret + id)).toEqual([404, ""])
    // Closing forgets the secret, while the server itself goes on answering.
    mailbox.close()
    expect(await post("/send", `${mailbox.secret}too late`)).toEqual([403, ""])
  } finally {
    office.close()
  }
})
