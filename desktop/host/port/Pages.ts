/**
 * The application's pages at `qz://renderer/...`. Nothing outside the application's windows can reach them. Their
 * content policy has to allow connections to "http://127.0.0.1:*", because long messages to the application go there.
 */
export interface Pages {
  /**
   * The origin that the pages have towards servers and in their own scripts. A server that they may call has to allow
   * it.
   */
  readonly origin: string
  /**
   * Answers every request to the pages' address, `GET` and `HEAD` with their headers (`range` among them). Status and
   * headers of the answer reach the page unchanged.
   */
  serve(handler: (request: Request) => Response | Promise<Response>): void
}
