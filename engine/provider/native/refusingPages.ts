import { InvalidRequest, LLMError } from "../../llm/LLMError.ts"
import { refuseWrongAddress, WrongAddressError } from "../client/refuseWrongAddress.ts"

/** An address that leads to no model is a mistake that the user has to hear of. */
export const refusingPages =
  (inner: typeof fetch): typeof fetch =>
  async (...asked) => {
    try {
      return await refuseWrongAddress(inner)(...asked)
    } catch (error) {
      if (!(error instanceof WrongAddressError)) throw error
      const reason = new InvalidRequest({ message: error.message })
      throw new LLMError({ module: "refusingPages", method: "fetch", reason })
    }
  }
