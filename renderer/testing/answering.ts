import type { Channel, ChannelData, ChannelErrorCode, ChannelInput, ChannelRequest } from "@vantelo/contracts/channel"

class Refusal extends Error {}

/**
 * One end of a channel, with answers of its own. Both ways are checked as the real bridge checks them, so that an example
 * can't hold what the application would never send.
 */
export const answering =
  <C extends Channel>(
    channel: C,
    answer: (request: ChannelRequest<C>, refuse: (code: ChannelErrorCode<C>) => never) => ChannelData<C>,
  ) =>
  async (input: Omit<ChannelInput<C>, "schemaVersion">): Promise<any> => {
    const request = channel.request.parse({ schemaVersion: 1, ...input }) as ChannelRequest<C>
    const refuse = (code: string): never => {
      throw new Refusal(code)
    }
    try {
      return channel.response.parse({ schemaVersion: 1, ok: true, data: answer(request, refuse) })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      return channel.response.parse({ schemaVersion: 1, ok: false, error: { code: error.message } })
    }
  }
