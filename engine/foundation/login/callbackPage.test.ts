/*
 * Checks finished pages as text: escaping, the hidden detail and the script.
 */
import { assert, it } from "@effect/vitest"
import * as CallbackPage from "./callbackPage.ts"

it("markup in a name stays text, and can't end the script", () => {
  const page = CallbackPage.bootstrap({ provider: "</script><b>", tokenPath: "/</script>" })
  assert.include(page, "Completing your &lt;/script&gt;&lt;b&gt; authorization.")
  assert.lengthOf(page.match(/<\/script>/g) ?? [], 1)
})

it("a blank detail isn't shown, and only a page that closes itself has a script", () => {
  assert.match(CallbackPage.error(" \n"), /id="qz-detail" hidden>/)
  assert.match(CallbackPage.error("'<&amp;"), /id="qz-detail">&#39;&lt;&amp;amp;</)
  assert.include(CallbackPage.success(), "window.close()")
  assert.notInclude(CallbackPage.success({ autoClose: false }), "<script")
})
