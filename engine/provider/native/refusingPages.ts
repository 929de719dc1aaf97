import { InvalidRequest, LLMError } from "../../llm/LLMError.ts"
import { refusePages, WebPageError } from "../client/refusePages.ts"

/** A web page in place of an answer is a mistake that the user has to hear of. */
export const refusingPages =
  (inner: typeof fetch): typeof fetch =>
  async (...asked) => {
    try {
      return await refusePages(inner)(...asked)
    } catch (error) {
      if (!(error instanceof WebPageError)) throw error
      const reason = new InvalidRequest({ message: error.message })
      throw new LLMError({ module: "refusingPages", method: "fetch", reason })
    }
  }
