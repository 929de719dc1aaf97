/** There is nothing to confirm yet: the agent still works on the recommendations. */
export class DazUrezidRecommendationsPendingError extends Error {
  override readonly name = "DazUrezidRecommendationsPendingError"

  constructor(options?: ErrorOptions) {
    super("DAZ Urezid recommendations are not ready yet", options)
  }
}
